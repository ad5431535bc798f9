#pragma once

#include <limits>
#include <span>

#include "foundation/ComplexMaths.h"
#include "traces/TraceSettings.h"

// From complex values to the numbers of a chart. It serves traces, memories and exports alike: it takes values and
// settings, never a trace. A *pair* is a complex value that carries two display numbers, the first in the real part.

constexpr double SpeedOfLight = 299'792'458;  // m/s

// Of a point that waits for its first reading. What is worked out from it is no number either, and reads "--".
constexpr TComplex NoValue{std::numeric_limits<double>::quiet_NaN(), std::numeric_limits<double>::quiet_NaN()};

// e^(j 2 pi a b), exact also where a b is many turns.
TComplex Turn(double a, double b = 1) noexcept;

// Data from a remote client must be for all points. Throws TAbortError 220.
void CheckPointCount(const TComplexVector& values, int count);

// Whether a wave is measured at the port that sent it.
bool IsReflection(const TTraceSettings& settings) noexcept;

// What phase offset and electrical delay make of a measured value.
class TPhaseShift {
public:
    explicit TPhaseShift(const TTraceSettings& settings) noexcept;

    bool ChangesNothing() const noexcept { return FTurn == 1.0 && FDelay == 0; }

    TComplex operator()(const TComplex& value, double frequency) const noexcept {  // MHz
        const TComplex turned = value * FTurn;
        return FDelay == 0 ? turned : turned * Turn(frequency * 1e6, FDelay);
    }

private:
    TComplex FTurn;
    double FDelay;
};

// A value combined with that of a memory. Division by zero gives 0.
TComplex ApplyDataMath(TDataMath math, const TComplex& data, const TComplex& memory) noexcept;

// Formats that show two numbers of a point.
constexpr bool IsPairFormat(TTraceFormat format) noexcept {
    return format >= TTraceFormat::SLIN;
}
// Formats in which the number of a point depends on the point before it.
constexpr bool DependsOnNeighbours(TTraceFormat format) noexcept {
    return format == TTraceFormat::UPH || format == TTraceFormat::GDEL;
}

// What turns a complex value into display numbers.
struct TFormatRules {
    // `milliwatts`: linear magnitudes are shown as powers. Impedances in ohm.
    TFormatRules(const TTraceSettings& settings, bool milliwatts, double receiverZ, double sourceZ) noexcept;

    TTraceFormat Format;
    TConversionType ConversionType;
    bool Convert;  // only where the parameter can be converted, and the format has room for it
    bool Reflection;
    bool Milliwatts;
    double ReceiverZ;
    double SourceZ;
};

TComplex ConvertValue(const TFormatRules& rules, const TComplex& value) noexcept;

// The pairs of the points first..last. Their frequencies, in MHz, serve the group delay: without any it is 0. An
// expanded phase goes on from the pair before `first`.
void FormatPoints(const TFormatRules& rules, std::span<const double> frequencies, std::span<const TComplex> in,
                  std::span<TComplex> out, int first, int last);

// The two numbers that a readout shows of a pair: the pair itself in formats with one number.
TComplex ReadoutPair(TTraceFormat format, double receiverZ, const TComplex& pair) noexcept;
// How far one readout lies from another: angles by the shorter way.
TComplex ReadoutDifference(TTraceFormat format, const TComplex& readout, const TComplex& reference) noexcept;

// Which of two pairs a hold keeps. An invalid one never replaces a valid one.
TComplex HeldPair(THoldType type, TTraceFormat format, const TComplex& held, const TComplex& now) noexcept;

// In (-180, 180].
double WrapPhase(double degrees) noexcept;
