#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "foundation/ComplexMaths.h"
#include "instrument/PointPlanner.h"

// What a channel holds for each of its points. Everything lies in columns, reached by the point's index.

constexpr double Unmeasured = 1e-10;  // reading of a point that no sweep has come to

// A complex column for each pair of receiving port r (0..3) and source port s (0..1). A column is made when the first
// value is written that is not the empty one; until then it costs nothing and reads as the empty value.
class TPairColumns {
public:
    static constexpr int Receivers = 4;
    static constexpr int Sources = 2;

    explicit TPairColumns(TComplex empty = 0) noexcept : FEmpty(empty) {}

    // Empties all columns; the next ones have `count` values.
    void Reset(int count);

    int Count() const noexcept { return FCount; }
    bool Has(int r, int s) const noexcept { return !FColumns[Pair(r, s)].empty(); }

    TComplex At(int r, int s, int i) const noexcept {
        const auto& column = FColumns[Pair(r, s)];
        return column.empty() ? FEmpty : column[static_cast<size_t>(i)];
    }
    void Set(int r, int s, int i, TComplex value) {
        auto& column = FColumns[Pair(r, s)];
        if (column.empty()) {
            if (value == FEmpty) return;
            column.assign(static_cast<size_t>(FCount), FEmpty);
        }
        column[static_cast<size_t>(i)] = value;
    }

    // The whole column: empty while nothing was written. The writable one is made when it is missing.
    std::span<const TComplex> Column(int r, int s) const noexcept { return FColumns[Pair(r, s)]; }
    std::span<TComplex> Column(int r, int s);
    // Back to the empty value.
    void Drop(int r, int s) noexcept { FColumns[Pair(r, s)].clear(); }

private:
    static constexpr size_t Pair(int r, int s) noexcept { return static_cast<size_t>(r * Sources + s); }

    TComplex FEmpty;
    int FCount = 0;
    std::array<std::vector<TComplex>, Receivers * Sources> FColumns;
};

// The points of a channel. All columns have Count() entries, those of settings that are not in use have none.
struct TFPoints {
    std::vector<double> Frequency;  // stimulus, MHz
    std::vector<double> Power;      // dBm
    std::vector<int> IFBW;          // Hz

    // What the synthesizers are set to. Other channels may hold the same plan.
    std::shared_ptr<const TPointPlan> Plan;

    TPairColumns Raw{Unmeasured};              // receiver readings
    TPairColumns Corrected{Unmeasured};        // after error correction
    TPairColumns Result{Unmeasured};           // after port extension, impedance conversion and fixtures
    std::array<std::vector<TComplex>, 2> Aux;  // reference readings
    std::array<std::vector<double>, 2> Level;  // dBm, -100 until measured

    std::vector<uint8_t> FrameByte21, FrameByte24;  // level code and attenuation last sent, QJ only

    int Count() const noexcept { return static_cast<int>(Frequency.size()); }
};
