#pragma once

#include <array>

#include "foundation/ComplexMaths.h"

class TRange;
struct TReply;
struct TScannerModule;

// From the readings of the receivers to corrected S-parameters: A is the reflected wave, B the transmitted one, R the
// reference. The caller sees to it that the point exists and that UpdatePointCorrections has seen the present list.

// One answer of the ZM4800 and 6207 families. Returns the square of the larger amplitude of A and B.
double ProcessMeasuredAnswer(TScannerModule& module, TRange& range, int point, const TReply& answer);

// Its readings. The second pass exists in frequency offset mode only.
void ProcessMeasuredBlock(TScannerModule& module, TRange& range, int pass, int point, TComplex r, TComplex b,
                          TComplex a);

// The same in frequency offset mode: the first pass gives S11, the second the magnitude of the transmission.
void ProcessFOMBlock(TScannerModule& module, TRange& range, int pass, int point, TComplex r, TComplex b, TComplex a);

// Gives a new list of points its receiver factors and factory error terms.
void UpdatePointCorrections(TScannerModule& module, TRange& range);

// Corrects one point by the channel's own calibration, unless that is off. Not in frequency offset mode.
void ApplyUserCorrection(const TScannerModule& module, const TRange& range, int point, TComplex& s11, TComplex& s21);

// The step itself, for the reflection at source port s and the transmissions from there; null = not measured.
void ApplyUserStep(const TRange& range, int s, int point, TComplex& reflection,
                   const std::array<TComplex*, 4>& transmissions);

// The running mean over sweeps; `count` are in it already.
TComplex Average(TComplex stored, TComplex value, bool enabled, int count) noexcept;

// One-port error model: S = (M - Ed) / (Er + Es (M - Ed)).
TComplex CorrectReflection(TComplex m, TComplex er, TComplex ed, TComplex es) noexcept;

// Enhanced response: S21 = M / Et (1 - Es S11), with the corrected reflection s of the source port.
TComplex CorrectTransmission(TComplex m, TComplex s, TComplex es, TComplex et) noexcept;

// The same for magnitudes: m is measured, t the tracking.
double CorrectScalarTransmission(TComplex s, TComplex es, double t, double m) noexcept;
