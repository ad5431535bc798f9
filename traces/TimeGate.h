#pragma once

#include <span>

#include "foundation/ComplexMaths.h"
#include "traces/TimeTransform.h"
#include "traces/TraceSettings.h"

// The gate over time: how much of a response passes, by its seconds of travel.
class TTimeGate {
public:
    // `band`: Hz that the transform sees; it tells how steep the edges can be.
    TTimeGate(const TTraceSettings& settings, double band) noexcept;

    double At(double time) const noexcept;

private:
    double FStart;
    double FStop;
    double FEdgeWidth;
    double FPeak;
    bool FNotch;
};

// The frequency response of what comes back within the gate, or of all else with a notch; one value for each of `in`.
// What depends on the settings alone is kept for the next call.
void GateFrequencies(const TTraceSettings& settings, const TFrequencyGrid& grid, std::span<const TComplex> in,
                     std::span<TComplex> out);
