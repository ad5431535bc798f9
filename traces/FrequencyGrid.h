#pragma once

#include <span>

#include "foundation/ComplexMaths.h"

// A linear sweep, as transform and gate see it.
struct TLinearSweep {
    double Start = 0;  // Hz
    double Stop = 0;
    int Count = 0;  // points that the sweep asks for
    // Where the values were measured, MHz: some points may be missing or lie beside the grid. Empty: all are on it.
    std::span<const double> Points;
};

// Equal steps of frequency: First + m Step, Hz.
struct TFrequencyGrid {
    double First = 0;
    double Step = 0;
    int Count = 0;

    double At(int m) const noexcept { return First + m * Step; }
    bool operator==(const TFrequencyGrid&) const = default;
};

// The steps from the first to the last frequency of the sweep, and as many harmonic steps up to the last one.
TFrequencyGrid BandpassGrid(const TLinearSweep& sweep) noexcept;
TFrequencyGrid LowpassGrid(const TLinearSweep& sweep) noexcept;

// Measured values as values on the grid: as they are where a point lies on it, else between the neighbours. Beyond the
// ends the phase goes on as it did. The result is `values` itself, or lies in `storage`.
std::span<const TComplex> OntoGrid(const TFrequencyGrid& grid, const TLinearSweep& sweep,
                                   std::span<const TComplex> values, TComplexVector& storage);
// Values on the grid as values at the measured points.
void FromGrid(const TFrequencyGrid& grid, const TLinearSweep& sweep, std::span<const TComplex> values,
              std::span<TComplex> out);
