#pragma once

#include <array>
#include <cstdint>
#include <random>
#include <span>

#include "instrument/Device.h"
#include "instrument/Frames.h"

struct TDemoKind;

// An analyzer made of software: answers the command frames of a model as the hardware does, while a band-pass filter
// is connected to it. It knows nothing of threads and transports.
class TDemoAnalyzer {
public:
    explicit TDemoAnalyzer(int modelIndex);

    // As the instrument sends it: the first AnswerSize() bytes.
    using TAnswer = std::array<uint8_t, 64>;
    TAnswer Answer(const TCmdRequest& command);
    int AnswerSize() const noexcept;

    // How long the hardware would take for the commands since the last pause, in whole milliseconds, when it is time
    // for a pause: after 10 ms and at the end of a scan item. 0 when not. Called once for each command, before its
    // answer.
    int Pace(const TCmdRequest& command);

private:
    void TakeReceiverSettings(const TCmdRequest& command);

    int FModelIndex;
    const TDemoKind* FKind;
    int FIFBandwidth = 10000;  // Hz
    uint32_t FDelayCount = 0;  // ticks of the family
    double FPendingTime = 0;   // ms
    std::minstd_rand FRandom;
};

// The stimulus in MHz that the synthesizer words of a point frame stand for; 750 when they are invalid.
double FrequencyOfFrame(const TCmdRequest& frame, TModelKind kind) noexcept;

// The device under test: one row per frequency.
struct TEmulationRow {
    double Frequency;                 // MHz, for instruments up to 1300 MHz; others see it stretched to their range
    double Reflection, Transmission;  // dB
    double ReflectionPhase, TransmissionPhase;  // radians, unwrapped
};
std::span<const TEmulationRow> EmulationData();

// The largest deviation that noise adds to each part of a reading.
double EmulatorNoise(int ifBandwidth) noexcept;
