#pragma once

#include <span>

#include "foundation/ComplexMaths.h"
#include "traces/TraceSettings.h"

// From complex values to the numbers of a chart: conversion, display formats, smoothing, hold. All of it serves traces,
// memories and exports alike: it takes values and settings, never a trace. A *pair* is a complex value that carries two
// display numbers, the first in the real part.

// Whether a wave comes back to the port that sent it: only such values are reflection coefficients.
bool IsReflection(const TTraceSettings& settings) noexcept;

constexpr bool IsPairFormat(TTraceFormat format) noexcept {
    return format >= TTraceFormat::SLIN;
}
// Whether a point's number depends on the point before it.
constexpr bool DependsOnNeighbours(TTraceFormat format) noexcept {
    return format == TTraceFormat::UPH || format == TTraceFormat::GDEL;
}

// What turns a complex value into display numbers.
struct TFormatRules {
    TTraceFormat Format = TTraceFormat::MLOG;
    bool Convert = false;  // to impedance, admittance ...
    TConversionType Conversion = TConversionType::Impedance;
    bool Reflection = true;
    double ReceiverZ = 50;  // ohm
    double SourceZ = 50;
    bool Milliwatts = false;  // a linear magnitude is shown as power

    // The conversion of the settings, where they ask for one and the format has room for it.
    TFormatRules(const TTraceSettings& settings, double receiverZ, double sourceZ) noexcept;
};

TComplex ConvertValue(const TFormatRules& rules, TComplex value) noexcept;

// Pairs for the points first..last of `in`. `frequency` is needed by the group delay only, in MHz; empty where there is
// none. Phases go on from the pair before `first`.
void FormatPoints(const TFormatRules& rules, std::span<const double> frequency, std::span<const TComplex> in,
                  std::span<TComplex> out, int first, int last);

// The two numbers that a readout shows of a pair: as it is in formats with one number.
TComplex ReadoutPair(TTraceFormat format, double receiverZ, TComplex pair) noexcept;

// In (-180, 180].
double WrapPhase(double degrees) noexcept;

// How many points on each side of a point its smoothed value takes in.
int SmoothingReach(int count, double aperturePercent) noexcept;

// The weighted mean over 2 reach + 1 points, for the points first..last; O(last - first + reach). A point's result does
// not depend on the range that is asked for. Numbers that are not finite are left out.
void SmoothPairs(TTraceFormat format, int reach, std::span<const TComplex> in, std::span<TComplex> out, int first,
                 int last);
// The same for complex values, where near zero means that there is no value.
void SmoothValues(int reach, std::span<const TComplex> in, std::span<TComplex> out);

// The one of two pairs that a hold keeps.
TComplex HeldPair(THoldType type, TTraceFormat format, TComplex held, TComplex now) noexcept;
