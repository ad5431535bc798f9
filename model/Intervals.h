#pragma once

#include <algorithm>
#include <functional>
#include <ranges>
#include <vector>

// The interval of an ascending grid that a value lies in: the last one that begins at or below it, limited to the grid.
// The grid has at least two points; neighbours may be equal.

template <class T, class F = std::identity>
int FindInterval(const T& grid, double x, F frequency = {}) noexcept {
    const auto above = std::ranges::upper_bound(grid, x, {}, frequency) - std::ranges::begin(grid);
    return static_cast<int>(std::clamp<ptrdiff_t>(above - 1, 0, std::ranges::ssize(grid) - 2));
}

// The same for many values that ascend as a rule: they lie in the interval of the one before, or in the next.
inline int WalkToInterval(const std::vector<double>& grid, int from, double x) noexcept {
    const int last = static_cast<int>(grid.size()) - 2;
    for (int i = from; i <= std::min(from + 1, last); ++i) {
        const auto at = static_cast<size_t>(i);
        if ((i == 0 || grid[at] <= x) && (i == last || x < grid[at + 1])) return i;
    }
    return FindInterval(grid, x);
}
