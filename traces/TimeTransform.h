#pragma once

#include <span>

#include "foundation/ComplexMaths.h"
#include "traces/TraceSettings.h"

// The frequencies of a linear sweep.
struct TFrequencyGrid {
    double Start = 0;  // Hz
    double Stop = 0;
    int Count = 0;  // points that the sweep asks for
    // Where the values were measured, MHz. They may be fewer and lie beside the grid. Empty: on the grid.
    std::span<const double> Points;

    double Step() const noexcept { return Count > 1 ? (Stop - Start) / (Count - 1) : 0; }
};

// Seconds of travel for one second shown: 2 when the chart shows the way to a reflection.
double TravelFactor(const TTraceSettings& settings) noexcept;

// What a wave loses on a cable, made up for over time.
struct TCableLoss {
    double DecibelPerSecond = 0;  // of travel; 0: none
};

// The response over TransformStart..TransformStop, as many values as the output holds; the last one lies a step before
// the stop. A full reflection reads 1. Low-pass responses are real. With EnableGating the gate of the settings acts on
// it. What depends on the settings alone is kept for the next call.
void TransformToTime(const TTraceSettings& settings, const TFrequencyGrid& grid, TCableLoss loss,
                     std::span<const TComplex> in, std::span<TComplex> out);
