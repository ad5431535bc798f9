#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <ranges>
#include <span>
#include <vector>

#include "foundation/ComplexMaths.h"

// Whether two frequencies in MHz are the same point of a grid, to 1 Hz.
inline constexpr auto SamePoint = [](double a, double b) { return std::abs(a - b) <= 1e-6; };

// The interval of an ascending grid that a value lies in: the last one that begins at or below it, limited to the grid.
// The grid has at least two points; neighbours may be equal.

template <class T, class F = std::identity>
int FindInterval(const T& grid, double x, F frequency = {}) noexcept {
    const auto above = std::ranges::upper_bound(grid, x, {}, frequency) - std::ranges::begin(grid);
    return static_cast<int>(std::clamp<ptrdiff_t>(above - 1, 0, std::ranges::ssize(grid) - 2));
}

// The same for many values that ascend as a rule: they lie in the interval of the one before, or in the next.
template <class T, class F = std::identity>
int WalkToInterval(const T& grid, int from, double x, F frequency = {}) noexcept {
    const int last = static_cast<int>(std::ranges::ssize(grid)) - 2;
    const auto at = [&](int i) { return std::invoke(frequency, grid[static_cast<size_t>(i)]); };
    for (int i = from; i <= std::min(from + 1, last); ++i)
        if ((i == 0 || at(i) <= x) && (i == last || x < at(i + 1))) return i;
    return FindInterval(grid, x, frequency);
}

// A place between the points `Interval` and `Interval` + 1: at the first one where both have the same frequency.
struct TGridPlace {
    int Interval = 0;
    double T = 0;

    double Between(double a, double b) const noexcept { return a + (b - a) * T; }
};

inline TGridPlace PlaceIn(const std::vector<double>& grid, int interval, double x) noexcept {
    const auto i = static_cast<size_t>(interval);
    const double width = grid[i + 1] - grid[i];
    return {interval, std::abs(width) <= 1e-12 ? 0 : (x - grid[i]) / width};
}

// The values of a column there, magnitude and phase in between. Fastest for places that ascend.
inline void ValuesAt(std::span<const TComplex> column, std::span<const TGridPlace> places,
                     std::span<TComplex> values) noexcept {
    TPolarSegment segment;
    int interval = -1;
    for (size_t i = 0; i < places.size(); ++i) {
        const auto lower = static_cast<size_t>(places[i].Interval);
        if (places[i].T == 0) {
            values[i] = column[lower];
            continue;
        }
        if (places[i].Interval != interval) {
            interval = places[i].Interval;
            segment = {column[lower], column[lower + 1]};
        }
        values[i] = segment.At(places[i].T);
    }
}
