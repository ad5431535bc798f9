#pragma once

#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <span>

#include "foundation/RemoteErrors.h"
#include "foundation/TextConversions.h"

// What the setters of a channel and of its segment table have in common.

// A multiple of 1 / perUnit, halves upwards.
inline double RoundToStep(double value, double perUnit) noexcept {
    return std::floor(value * perUnit + 0.5) / perUnit;
}

// The delay before a point, ms.
constexpr double MostDelay = 320;
inline double RoundDelay(double ms) noexcept {
    return Limit(RoundToStep(ms, 200), 0.0, MostDelay);
}

constexpr double LeastExtension = 1e-15;  // s, of a port; less counts as 0
constexpr double LeastImpedance = 1e-4;   // ohm
constexpr double MostImpedance = 1e4;
constexpr int MostAverages = 999;

// The entry nearest to the value; of two the smaller one.
inline int NearestEntry(std::span<const int> table, int value) noexcept {
    int best = table.front();
    for (const int entry : table)
        if (std::abs(int64_t{entry} - value) < std::abs(int64_t{best} - value)) best = entry;
    return best;
}

// The index of a port. Settings of the frequency offset exist for the first two only.
inline size_t PortIndex(int p) {
    if (p < 0 || p > 3) throw TAbortError(RemoteErrors::Execution);
    return static_cast<size_t>(p);
}
inline size_t OffsetPortIndex(int p) {
    if (p < 0 || p > 1) throw TAbortError(RemoteErrors::Port);
    return static_cast<size_t>(p);
}
