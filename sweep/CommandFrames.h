#pragma once

#include <cstdint>

#include "instrument/Frames.h"

// How values travel in command frames, shared by all families.

// Point codes count modulo this number; larger indexes need a second word.
constexpr int PointCodeModulus = 0x3F00;

// A filter width in Hz: its first two digits in the low byte, the power of ten that they are multiplied with above.
uint16_t IfBandwidthCode(int hz) noexcept;

// The delay of a point, ms, in ticks of 5 us. What the frame has no room for becomes the longest delay.
uint32_t DelayTicks(double ms) noexcept;
// The same for the QJ family: ticks of 100 ns, and room for all.
uint32_t FineDelayTicks(double ms) noexcept;

// A time of the trigger frames, in units of 100 ns.
uint32_t TriggerTicks(double seconds) noexcept;

TCmdRequest CommandFrame(uint16_t opcode, int argument = 0) noexcept;

// Patterns of source codes over a sweep, for service: a square wave that changes at each twentieth of the points, and
// two ramps, of which the first begins half way up.
bool IsUpAt(int point, int count) noexcept;
int RampAt(int point, int count, int low, int high) noexcept;
