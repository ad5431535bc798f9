#pragma once

#include <cmath>
#include <span>

#include "model/Points.h"

// What a trace measures. Numbers are those of state files and remote commands.
enum class TMeasMode : int { S11 = 0, S21 = 1, A = 2, B = 3, Power = 4, R = 6, SPorts = 7, TPorts = 8, RPort = 9 };

// The values that a trace shows of the points of its channel, by receiving port r and source port s. An empty column
// was not measured: all its points read Unmeasured.
std::span<const TComplex> MeasuredColumn(const TFPoints& points, TMeasMode mode, int r, int s) noexcept;

// Corrections may have turned the value of a point that waits for its reading.
inline bool HasReading(const TComplex& value) noexcept {
    constexpr double size = Unmeasured * Unmeasured;
    return !(std::abs(std::norm(value) - size) < 0.002 * size);
}
