#pragma once

#include "traces/TraceMath.h"

// Places between the points of a trace or memory. `at` gives the stimulus of a point; stimuli never fall or, in a power
// sweep, never rise.

// The point at x or before it; the last one only for an x beyond it.
template <class F>
int FindStimulus(int count, double x, F at) {
    if (count < 2) return 0;
    const bool falling = at(count - 1) < at(0);
    const auto isBefore = [falling](double a, double b) { return falling ? a > b : a < b; };
    if (isBefore(x, at(0))) return 0;
    if (isBefore(at(count - 1), x)) return count - 1;
    int low = 0, high = count - 1;
    while (high - low >= 2) {
        const int middle = low + (high - low) / 2;
        (isBefore(x, at(middle)) ? high : low) = middle;
    }
    return low;
}

// The value at x by the line through point i and the next one; that of the last point beyond it.
template <class F, class G>
auto ValueBetweenPoints(int count, int i, double x, F at, G value) {
    const auto y0 = value(i);
    if (i + 1 >= count) return y0;
    const double x0 = at(i), x1 = at(i + 1), width = x1 - x0;
    if (x == x0 || (width <= 1e-12 && width >= -1e-12)) return y0;
    // At a point its neighbour doesn't count, which may have no value.
    if (x == x1) return value(i + 1);
    return y0 + (value(i + 1) - y0) * ((x - x0) / width);
}

// The same for the number that a format shows. Phases go the shorter way around the circle.
template <class F, class G>
double ResponseBetweenPoints(TTraceFormat format, int count, int i, double x, F at, G value) {
    if (format != TTraceFormat::PHAS) return ValueBetweenPoints(count, i, x, at, value);
    const double y0 = value(i);
    return WrapPhase(ValueBetweenPoints(count, i, x, at, [&](int k) { return y0 + WrapPhase(value(k) - y0); }));
}
