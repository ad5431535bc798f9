#pragma once

#include <cstddef>
#include <vector>

// The frequencies at which the factory data of the 6207 family are measured, Hz.

// By the type that stands in the data, 1 to 19. Empty for another one, and when the grid does not fit into the range of
// the instrument.
std::vector<double> FactoryGrid(int type, double maxFrequency);

// A frequency lies between the points Low and Low + 1, so far from the first to the second. Outside the grid the first
// or last interval is extended.
struct TGridPlace {
    size_t Low;
    double T;

    double Between(double a, double b) const noexcept { return a + (b - a) * T; }
};
// The grid has at least two points.
TGridPlace FindPlace(const std::vector<double>& grid, double f) noexcept;
