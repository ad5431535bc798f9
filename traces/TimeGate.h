#pragma once

#include <span>

#include "foundation/ComplexMaths.h"
#include "traces/FrequencyGrid.h"
#include "traces/TraceSettings.h"

// The gate over time: how much of a response passes, by its seconds of travel.
class TTimeGate {
public:
    // `band`: Hz that the transform sees. The wider, the steeper are the edges.
    TTimeGate(const TTraceSettings& settings, double band) noexcept;

    double At(double time) const noexcept;

private:
    double Edge(double inside) const noexcept;

    double FStart;
    double FStop;
    double FEdgeWidth;
    double FTop;
    bool FNotch;
};

// The frequency response of what comes back within the gate, or with a notch of all else; a value for each of `in`.
// What depends on the settings alone is kept for the next call.
void GateFrequencies(const TTraceSettings& settings, const TLinearSweep& sweep, std::span<const TComplex> in,
                     std::span<TComplex> out);
