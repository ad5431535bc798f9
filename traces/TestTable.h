#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <span>
#include <utility>
#include <vector>

#include "foundation/TextConversions.h"

// How far the sum or difference of two responses may be off by rounding: nothing fails by so little.
inline double RoundingOf(double a, double b) noexcept {
    return 1e-12 * (std::abs(a) + std::abs(b));
}

// The rows of a limit or ripple table. Each holds for a stretch of the axis, from BegArgument to EndArgument.
template <class TSegment>
class TTestTable {
public:
    std::span<const TSegment> Rows() const noexcept { return FRows; }
    std::span<TSegment> Rows() noexcept { return FRows; }
    int Count() const noexcept { return static_cast<int>(FRows.size()); }

    // Null, or a row of zeros, when there is none.
    TSegment* Find(int i) noexcept { return i >= 0 && i < Count() ? &FRows[static_cast<size_t>(i)] : nullptr; }
    TSegment Get(int i) const noexcept { return i >= 0 && i < Count() ? FRows[static_cast<size_t>(i)] : TSegment(); }

    // Where one end goes the other one follows, so that the row never runs backwards. False when nothing changes.
    bool SetBegin(int i, double x) noexcept {
        TSegment* const row = Find(i);
        if (!row || !std::isfinite(x) || row->BegArgument == x) return false;
        row->BegArgument = x;
        row->EndArgument = std::max(row->EndArgument, x);
        return true;
    }
    bool SetEnd(int i, double x) noexcept {
        TSegment* const row = Find(i);
        if (!row || !std::isfinite(x) || row->EndArgument == x) return false;
        row->EndArgument = x;
        row->BegArgument = std::min(row->BegArgument, x);
        return true;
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
    void Append(TSegment row) {
        if (row.BegArgument > row.EndArgument) std::swap(row.BegArgument, row.EndArgument);
        FRows.push_back(row);
    }
    bool Delete(int i) {
        if (!Find(i)) return false;
        FRows.erase(FRows.begin() + i);
        return true;
    }
    void Clear() noexcept { FRows.clear(); }

private:
    std::vector<TSegment> FRows;
};
