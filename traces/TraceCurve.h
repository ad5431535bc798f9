#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "traces/TraceTypes.h"

// A displayed trace as searches, statistics and tests see it: an abscissa and a value for each point.

// The abscissas that a chart spans, and how they lie over its width.
struct TTraceAxis {
    enum class TScale { Linear, Logarithmic, Point };
    enum class TUnit { MHz, Dbm, Milliseconds, Nanoseconds, Metres, Feet };

    double First = 0;  // above Last when a power sweep falls
    double Last = 0;
    TScale Scale = TScale::Linear;
    TUnit Unit = TUnit::MHz;

    double At(double fraction) const noexcept;  // the fraction limited to 0..1
    double Fraction(double x) const noexcept;   // 0..1; 0 on an axis without width
    double Clamp(double x) const noexcept;

    bool operator==(const TTraceAxis&) const = default;
};

// An unbroken run of points; empty while Last < First.
struct TPointRun {
    int First = 0;
    int Last = -1;

    bool Empty() const noexcept { return Last < First; }
    bool Contains(int i) const noexcept { return i >= First && i <= Last; }
};

struct TTraceStatistics {
    double Mean = 0;
    double Deviation = 0;
    double PeakToPeak = 0;
};

// Abscissas never fall, or never rise. Values that are not finite are skipped; where there are no others, there is no
// result.
//
// Searches work on places: point numbers with a fraction, which grow from the left to the right end of any axis. The
// smallest and largest values of runs of points are known, so that a search steps over the runs that hold nothing for
// it.
class TTraceCurve {
public:
    TTraceCurve() = default;
    TTraceCurve(std::vector<double> x, std::vector<double> y);

    // Takes other values and keeps its memory: make(x, y) fills the two empty vectors. Between `phases` the curve takes
    // the shorter way around the circle.
    template <class TMake>
    void Rebuild(bool phases, TMake&& make) {
        FPhases = phases;
        FX.clear();
        FY.clear();
        make(FX, FY);
        Index();
    }

    int Count() const noexcept { return static_cast<int>(FY.size()); }
    std::span<const double> X() const noexcept { return FX; }
    std::span<const double> Y() const noexcept { return FY; }  // NaN in place of what is not finite

    double PlaceOf(double x) const noexcept;  // limited to the curve
    double XAt(double place) const noexcept;  // interpolated
    double YAt(double place) const noexcept;
    // Abscissas from outside have been rounded: what lies beside a point by no more than that means the point.
    double Snap(double x) const noexcept;
    // The points between two abscissas, in either order, both included.
    TPointRun PointsBetween(double x1, double x2) const noexcept;

    // A part of the curve: its points, and the interpolated values at both ends.
    struct TPart {
        double From = 0;
        double To = 0;
        bool operator==(const TPart&) const = default;
    };
    TPart Whole() const noexcept { return {0, Count() > 0 ? Count() - 1.0 : 0}; }
    TPart Between(double x1, double x2) const noexcept;  // in either order

    struct TExtreme {
        double Place = 0;
        double Value = 0;
    };
    std::optional<TExtreme> Maximum(TPart part) const;  // the first of equal ones
    std::optional<TExtreme> Minimum(TPart part) const;
    TTraceStatistics Statistics(TPart part) const;

    // Points that stand out by the excursion from the valleys (or hills) on both sides, from left to right.
    // The last answer is kept: markers that track often ask the same.
    const std::vector<int>& Peaks(double excursion, TPolarity polarity, TPart part) const;
    // Places where the curve passes the target. A step of more than `longestStep` passes nothing.
    std::vector<double> Crossings(double target, TPolarity transition, double longestStep, TPart part) const;
    // The next place from `from` on, to the left or right, where the curve has risen or fallen to the level.
    std::optional<double> Reach(double from, bool toTheRight, double level, bool rising) const;

    // The smallest and largest value of some points; Low > High when they have none.
    struct TBounds {
        double Low;
        double High;
    };
    TBounds Bounds(TPointRun points) const;

    // Calls point(i) for the points of a run from left to right. It steps over blocks of which wanted(run, bounds) is
    // false.
    template <class TWanted, class TPoint>
    void Visit(TPointRun points, TWanted&& wanted, TPoint&& point) const {
        for (int i = points.First; i <= points.Last;) {
            int skipped = 0;
            int size = BlockSize;
            for (const std::vector<TBounds>& level : FLevels) {
                const TPointRun block{i, i + size - 1};
                if (i % size != 0 || block.Last > points.Last || wanted(block, level[static_cast<size_t>(i / size)]))
                    break;
                skipped = size;
                size *= BlockSize;
            }
            if (skipped == 0)
                point(i++);
            else
                i += skipped;
        }
    }

    // Visits points in the same way, and removes the values for which taken(i) is true: they become invalid.
    template <class TWanted, class TTaken>
    void TakeOut(TPointRun points, TWanted&& wanted, TTaken&& taken) {
        bool changed = false;
        Visit(points, wanted, [&](int i) {
            if (taken(i)) {
                Clear(i);
                changed = true;
            }
            if (!changed || (i != points.Last && (i + 1) % BlockSize != 0)) return;
            UpdateBlocks(i);
            changed = false;
        });
    }

private:
    static constexpr int BlockSize = 32;

    double Value(int i) const noexcept { return FY[static_cast<size_t>(i)]; }
    size_t PointFrom(double x) const noexcept;
    void Index();
    void Clear(int i) noexcept;
    void UpdateBlock(size_t level, size_t block);
    void UpdateBlocks(int point);
    std::optional<TExtreme> Extreme(TPart part, bool maximum) const;

    std::vector<double> FX;
    std::vector<double> FY;
    bool FPhases = false;
    std::vector<std::vector<TBounds>> FLevels;  // of blocks of points, of blocks of such blocks ...

    struct TPeaks {
        double Excursion = -1;  // none yet
        TPolarity Polarity = TPolarity::Both;
        TPart Part;
        std::vector<int> Points;
    };
    mutable TPeaks FPeaks;
};
