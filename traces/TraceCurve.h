#pragma once

#include <cstddef>
#include <limits>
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

// Abscissas of a curve never fall, or never rise. Values that are not finite are no values.
//
// Searches work on places: point numbers with a fraction, which grow from the left to the right end of any axis.
// Smallest and largest values are known for runs of points, so that a search steps over runs that hold nothing for it.
class TTraceCurve {
public:
    TTraceCurve(const TTraceAxis& axis, std::vector<double> x, std::vector<double> y);

    const TTraceAxis& Axis() const noexcept { return FAxis; }
    int Count() const noexcept { return static_cast<int>(FY.size()); }
    std::span<const double> X() const noexcept { return FX; }
    std::span<const double> Y() const noexcept { return FY; }

    double PlaceOf(double x) const noexcept;  // limited to the curve
    double XAt(double place) const noexcept;
    double YAt(double place) const noexcept;

    // The part of the curve between two places, with the interpolated values at both.
    struct TPart {
        double From = 0;
        double To = 0;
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
    std::vector<int> Peaks(double excursion, TPolarity polarity, TPart part) const;
    // Places where the curve passes the target. With `wraps`, steps of more than 180 are none.
    std::vector<double> Crossings(double target, TPolarity transition, bool wraps, TPart part) const;

private:
    TTraceAxis FAxis;
    std::vector<double> FX;
    std::vector<double> FY;
};
