#pragma once

#include <span>
#include <utility>
#include <vector>

#include "foundation/ComplexMaths.h"

class TMeasurement;

// Numbers of a trace for a remote client. What the trace holds as it is sent is read in place, and lasts only until the
// trace changes or is read again.
class TTraceNumbers {
public:
    TTraceNumbers(std::vector<double> numbers) noexcept : FOwn(std::move(numbers)), FNumbers(FOwn) {}
    TTraceNumbers(std::span<const TComplex> pairs) noexcept : FNumbers(PartsOf(pairs)) {}
    TTraceNumbers(TTraceNumbers&&) noexcept = default;
    TTraceNumbers& operator=(TTraceNumbers&&) noexcept = default;

    operator std::span<const double>() const noexcept { return FNumbers; }

private:
    std::vector<double> FOwn;
    std::span<const double> FNumbers;
};

// Two numbers for each point. Formatted data are what the trace shows, group delays in seconds: a number and 0, or the
// two readouts of a chart that has two. Complex data are what it measured, gated and transformed. A trace without a
// memory answers 0, 0 for it.
TTraceNumbers FormattedData(const TMeasurement& trace);
TTraceNumbers ComplexData(const TMeasurement& trace);
TTraceNumbers MemoryFormattedData(const TMeasurement& trace);
TTraceNumbers MemoryComplexData(const TMeasurement& trace);

// One number for each point, in SI units.
std::vector<double> StimulusAxis(const TMeasurement& trace);

// They throw TAbortError 220, and change nothing, when there are not two numbers for each point or no memory. Formatted
// data of a chart with two readouts are written as real and imaginary part.
void SetFormattedData(TMeasurement& trace, std::span<const double> numbers);
void SetComplexData(TMeasurement& trace, std::span<const double> numbers);
void SetMemoryFormattedData(TMeasurement& trace, std::span<const double> numbers);
void SetMemoryComplexData(TMeasurement& trace, std::span<const double> numbers);
