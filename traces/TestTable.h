#pragma once

#include <cmath>
#include <cstddef>
#include <span>
#include <vector>

#include "foundation/TextConversions.h"
#include "traces/Setters.h"

// How far the sum or difference of two responses may be off by rounding: nothing fails by so little.
inline double RoundingOf(double a, double b) noexcept {
    return 1e-12 * (std::abs(a) + std::abs(b));
}

// A row of a limit or ripple table with its ends in ascending order. People and clients enter them as they see them,
// in a falling power sweep from the higher to the lower one.
template <class TSegment>
TSegment InOrder(TSegment row) noexcept {
    if (row.BegArgument > row.EndArgument) row.SwapEnds();
    return row;
}

// The rows of a limit or ripple table. Each holds for a stretch of the axis, between BegArgument and EndArgument.
template <class TSegment>
class TTestTable {
public:
    std::span<const TSegment> Rows() const noexcept { return FRows; }
    std::span<TSegment> Rows() noexcept { return FRows; }
    int Count() const noexcept { return static_cast<int>(FRows.size()); }

    // Null, or a row of zeros, when there is none.
    TSegment* Find(int i) noexcept { return i >= 0 && i < Count() ? &FRows[static_cast<size_t>(i)] : nullptr; }
    TSegment Get(int i) const noexcept { return i >= 0 && i < Count() ? FRows[static_cast<size_t>(i)] : TSegment(); }

    // One of the ends. False when nothing changes.
    bool SetStimulus(double TSegment::*end, int i, double x) noexcept {
        TSegment* const row = Find(i);
        return row && ReplaceNumber(row->*end, x);
    }

    // A new row after row i, or the last one, for the same stretch. The first one begins and ends at `start`.
    void Add(int i, double start) {
        TSegment row;
        row.BegArgument = row.EndArgument = start;
        int place = 0;
        if (Count() > 0) {
            place = Limit(i, 0, Count() - 1);
            row.BegArgument = Get(place).BegArgument;
            row.EndArgument = Get(place).EndArgument;
            ++place;
        }
        FRows.insert(FRows.begin() + place, row);
    }
    // As read from a file.
    void Append(const TSegment& row) { FRows.push_back(InOrder(row)); }
    bool Delete(int i) {
        if (!Find(i)) return false;
        FRows.erase(FRows.begin() + i);
        return true;
    }
    void Clear() noexcept { FRows.clear(); }
    void ScaleStimuli(double factor) noexcept {
        for (TSegment& row : FRows) {
            row.BegArgument *= factor;
            row.EndArgument *= factor;
        }
    }

private:
    std::vector<TSegment> FRows;
};
