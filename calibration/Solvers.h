#pragma once

#include <array>
#include <span>

#include "foundation/ComplexMaths.h"

// From what standards read at one frequency to the error terms there.
//
// A reflection g at the port reads m = Ed + Er g / (1 - Es g). A transmission t to another port reads
// m = Ex + Et t / (1 - Es g), g being the reflection that the port sees meanwhile.
//
// Readings that determine no terms give terms that are not numbers.

// Of the port that drives.
struct TPortTerms {
    TComplex Er = 1;  // reflection tracking
    TComplex Ed = 0;  // directivity
    TComplex Es = 0;  // source match
};

struct TStandardReading {
    TComplex Reading;
    TComplex Actual;  // what the standard really does
};

// From reflection standards. Their number decides: one gives the tracking, a second one, for which a load is best, the
// directivity too; three give everything. From more of them comes what fits all best, weighted by how much a reading
// differs from the others.
TPortTerms SolvePort(std::span<const TStandardReading> standards) noexcept;

// The transmission tracking from a thru. `match` is what the driving port reads meanwhile, `isolation` what leaks past
// the standard.
TComplex SolveTransmission(const TStandardReading& thru, TComplex isolation, const TPortTerms& port,
                           TComplex match) noexcept;

// The code of a source that gives `wanted`, from what three rising codes give: nearly a parabola. Not limited.
double SolveCode(const std::array<int, 3>& codes, const std::array<double, 3>& values, double wanted) noexcept;
