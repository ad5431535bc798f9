#pragma once

#include <span>

#include "foundation/ComplexMaths.h"
#include "traces/FrequencyGrid.h"
#include "traces/TraceSettings.h"

// Seconds of travel for one second shown: 2 where the chart shows the way to a reflection.
double TravelFactor(const TTraceSettings& settings) noexcept;

// The response over TransformStart..TransformStop, as many values as the output holds; the last one lies a step before
// the stop. A full reflection reads 1. Low-pass responses are real. With EnableGating the gate acts on the response.
// `loss` is what a cable takes, in dB for each second of travel: it is made up for.
// What depends on the settings alone is kept for the next call.
void TransformToTime(const TTraceSettings& settings, const TLinearSweep& sweep, double loss,
                     std::span<const TComplex> in, std::span<TComplex> out);

// The Kaiser window at x from -1 to 1; 1 in the middle.
double KaiserWindow(double beta, double x) noexcept;
