#pragma once

#include <span>

#include "foundation/ComplexMaths.h"
#include "traces/TraceTypes.h"

// Smoothing: a point becomes the mean of its neighbourhood, with weights that fall off like a raised cosine. It costs
// the same whatever the width.

// How many points on each side count.
int SmoothingReach(int count, double aperturePercent) noexcept;

// The pairs first..last of a trace, each smoothed as if all were asked for. It reads the points within reach of them.
// Invalid values are left out.
void SmoothPairs(TTraceFormat format, int reach, std::span<const TComplex> in, std::span<TComplex> out, int first,
                 int last);

// Smoothing reaches over points without a value: they get none by it.
void KeepGaps(std::span<const TComplex> values, std::span<TComplex> smoothed, int first, int last);

// A complex column. Near zero means that nothing was measured: such values are left out.
void SmoothValues(int reach, std::span<const TComplex> in, std::span<TComplex> out);
