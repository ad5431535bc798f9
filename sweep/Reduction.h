#pragma once

#include <array>
#include <span>

#include "foundation/ComplexMaths.h"

class TRange;
struct TReply;
struct TScannerModule;

// From the readings of the receivers to corrected S-parameters. The caller sees to it that the point exists and that
// UpdatePointCorrections has seen the present list.

// What the receivers show of a point while one port drives. Ports count from 0.
struct TReadings {
    int Source = 0;
    TComplex Reference, Reflected;
    // The ports that only receive, and their waves.
    std::span<const int> Receivers;
    std::array<TComplex, 2> Transmitted;
};

// The reading that begins at a byte of an answer; never 0, so that its level and phase exist.
TComplex ReadingAt(const TReply& answer, int byte) noexcept;

// One answer of the ZM4800 and 6207 families. Returns the square of the largest amplitude but that of the reference.
double ProcessTwoPortAnswer(TScannerModule& module, TRange& range, int point, const TReply& answer);

void ProcessMeasuredBlock(TScannerModule& module, TRange& range, int point, TReadings readings);

// The same in frequency offset mode. Two-port models measure each point twice: the first pass gives S11, the second the
// magnitude of the transmission.
void ProcessFOMBlock(TScannerModule& module, TRange& range, int pass, int point, TComplex r, TComplex b, TComplex a);
// Four-port models measure it once, with the receivers at the frequency of port 2, and get magnitudes only. The
// reference cannot be heard there: its reading is what it would be at the frequency of port 1.
void ProcessFourPortFOMBlock(TScannerModule& module, TRange& range, int point, const TReadings& readings);

// Gives a new list of points its receiver factors and factory error terms.
void UpdatePointCorrections(TScannerModule& module, TRange& range);

// Whether the channel's own calibration corrects what the range measures.
bool IsUserCorrected(const TScannerModule& module, const TRange& range) noexcept;
// Whether the factory's error terms do: as the switch stands, but a calibration in force brings its own setting.
bool WantsSystemCorrection(const TScannerModule& module, const TRange& range) noexcept;

// Corrects the reflection at source port s and the transmissions from there by that calibration, if it does. Null = not
// measured.
void ApplyUserCorrection(const TScannerModule& module, const TRange& range, int s, int point, TComplex& reflection,
                         const std::array<TComplex*, 4>& transmissions);

// The running mean over sweeps; `count` are in it already.
TComplex Average(TComplex stored, TComplex value, bool enabled, int count) noexcept;

// One-port error model: S = (M - Ed) / (Er + Es (M - Ed)).
TComplex CorrectReflection(TComplex m, TComplex er, TComplex ed, TComplex es) noexcept;

// Enhanced response: S21 = M / Et (1 - Es S11), with the corrected reflection s of the source port.
TComplex CorrectTransmission(TComplex m, TComplex s, TComplex es, TComplex et) noexcept;

// The same for magnitudes: m is measured, t the tracking.
double CorrectScalarTransmission(TComplex s, TComplex es, double t, double m) noexcept;
