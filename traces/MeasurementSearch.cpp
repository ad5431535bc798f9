#include <algorithm>
#include <cmath>
#include <limits>

#include "foundation/Keywords.h"
#include "traces/MeasureList.h"
#include "traces/Measurement.h"
#include "traces/RangeView.h"
#include "traces/Setters.h"

// Searches and statistics for markers and remote clients, and the analysis functions.

using namespace Qt::StringLiterals;

namespace {

// As a part of the axis. A place that is no farther from the marker is the marker's own.
constexpr double SamePlace = 1e-9;

constexpr double None = NoValue.real();

enum class TSide { Nearest, Left, Right };

// The ascending place that is next to a fraction of the axis; of two that are equally near, the right one.
template <class TPlace, class TFraction>
std::optional<double> NextPlace(const std::vector<TPlace>& places, TSide side, double from, TFraction&& fraction) {
    const auto firstFrom = [&](double least) {
        return std::ranges::partition_point(places, [&](TPlace place) { return fraction(place) < least; });
    };
    const auto left = firstFrom(side == TSide::Left ? from - SamePlace : from);
    const auto right = side == TSide::Right ? firstFrom(from + SamePlace) : left;
    const bool hasLeft = side != TSide::Right && left != places.begin();
    const bool hasRight = side != TSide::Left && right != places.end();
    if (hasLeft && hasRight) return from - fraction(left[-1]) < fraction(*right) - from - SamePlace ? left[-1] : *right;
    if (hasLeft) return left[-1];
    if (hasRight) return *right;
    return std::nullopt;
}

// The highest of some points, or the lowest; the first of equal ones.
const int* ExtremePoint(const TTraceCurve& curve, const std::vector<int>& points, bool lowest) {
    const auto value = [&](int i) { return curve.Y()[static_cast<size_t>(i)]; };
    const auto found =
        lowest ? std::ranges::min_element(points, {}, value) : std::ranges::max_element(points, {}, value);
    return found == points.end() ? nullptr : &*found;
}

struct TEdges {
    double Left;
    double Right;
};

std::optional<TEdges> BandEdges(const TTraceCurve& curve, double from, double level, bool rising) {
    const auto left = curve.Reach(from, false, level, rising);
    const auto right = curve.Reach(from, true, level, rising);
    if (!left || !right || *left == *right) return std::nullopt;
    return TEdges{*left, *right};
}

// The next stretch below the level that begins and ends within the trace, seen from a place above it. What only touches
// the level, but for rounding, is no notch.
std::optional<TEdges> NextNotch(const TTraceCurve& curve, double from, double level, double rounding) {
    std::optional<TEdges> nearest;
    double distance = std::numeric_limits<double>::infinity();
    for (const bool toTheRight : {true, false}) {
        const auto near = curve.Reach(from, toTheRight, level - rounding, false);
        const auto far = near ? curve.Reach(*near, toTheRight, level, true) : std::nullopt;
        if (!far || std::abs(*near - from) >= distance) continue;
        distance = std::abs(*near - from);
        nearest = {std::min(*near, *far), std::max(*near, *far)};
    }
    return nearest;
}

enum class TFunction { PTP, STDEV, MEAN, MAX, MIN, APE, PEAK, ATAR };
constexpr TKeyword<TFunction> FunctionNames[] = {{"PTP"_L1, TFunction::PTP},   {"STDEV"_L1, TFunction::STDEV},
                                                 {"MEAN"_L1, TFunction::MEAN}, {"MAX"_L1, TFunction::MAX},
                                                 {"MIN"_L1, TFunction::MIN},   {"APE"_L1, TFunction::APE},
                                                 {"PEAK"_L1, TFunction::PEAK}, {"ATAR"_L1, TFunction::ATAR}};

}  // namespace

// A phase step of more than half a turn is a wrap, which crosses nothing.
double TMeasurement::LongestStep() const noexcept {
    return FSettings.TraceFormat == TTraceFormat::PHAS ? 180 : std::numeric_limits<double>::infinity();
}

// ---- Searches

TTraceStatistics TMeasurement::StatisticsAll() const {
    return IsWhole() ? Curve().Statistics(Curve().Whole()) : TTraceStatistics{None, None, None};
}

TTraceStatistics TMeasurement::StatisticsBetween(double from, double to) const {
    return IsWhole() ? Curve().Statistics(Curve().Between(from, to)) : TTraceStatistics{None, None, None};
}

std::optional<double> TMeasurement::MarkerSearch(const TMarker& marker, TSearchType type, double from,
                                                 double to) const {
    const TTraceCurve& curve = Curve();
    const TTraceAxis axis = Axis();
    const TTraceCurve::TPart part = curve.Between(from, to);
    const auto fraction = [&](double place) { return axis.Fraction(curve.XAt(place)); };
    const auto next = [&](const auto& places, TSide side) {
        return NextPlace(places, side, axis.Fraction(marker.Argument()), fraction);
    };
    const auto peaks = [&]() -> const std::vector<int>& {
        return curve.Peaks(marker.PeakExcursion(), marker.PeakPolarity(), part);
    };
    const auto crossings = [&] {
        return curve.Crossings(marker.TargetValue(), marker.TargetTrans(), LongestStep(), part);
    };
    // That on which a search has put the marker moves a little with every sweep. It is none of the next ones.
    const auto nextCrossing = [&](TSide side) {
        std::vector<double> places = crossings();
        const double own = curve.PlaceOf(marker.Argument());
        const auto distance = [own](double crossing) { return std::abs(crossing - own); };
        const auto nearest = std::ranges::min_element(places, {}, distance);
        if (marker.OnTarget() && nearest != places.end() && distance(*nearest) < 1) places.erase(nearest);
        return next(places, side);
    };
    const auto extreme = [](const auto& found) { return found ? std::optional(found->Place) : std::nullopt; };

    std::optional<double> place;
    switch (type) {
        case TSearchType::Maximum:
            place = extreme(curve.Maximum(part));
            break;
        case TSearchType::Minimum:
            place = extreme(curve.Minimum(part));
            break;
        case TSearchType::Peak:
            place = next(peaks(), TSide::Nearest);
            break;
        case TSearchType::MaxPeak: {
            const std::vector<int>& all = peaks();
            if (const int* const point = ExtremePoint(curve, all, marker.PeakPolarity() == TPolarity::Negative))
                place = *point;
            break;
        }
        case TSearchType::PeakLeft:
            place = next(peaks(), TSide::Left);
            break;
        case TSearchType::PeakRight:
            place = next(peaks(), TSide::Right);
            break;
        case TSearchType::Target:
            place = next(crossings(), TSide::Nearest);
            break;
        case TSearchType::TargetLeft:
            place = nextCrossing(TSide::Left);
            break;
        case TSearchType::TargetRight:
            place = nextCrossing(TSide::Right);
            break;
    }
    if (place) place = curve.XAt(*place);
    return place;
}

bool TMeasurement::SearchBandpass(double& left, double& right, double& value, double threshold,
                                  double reference) const {
    const TTraceCurve& curve = Curve();
    value = GetValueAtStimulus(reference);
    const auto edges = BandEdges(curve, curve.PlaceOf(reference), value - std::abs(threshold), false);
    if (!edges) return false;
    left = curve.XAt(edges->Left);
    right = curve.XAt(edges->Right);
    return true;
}

bool TMeasurement::SearchNotch(double& left, double& right, double& value, double threshold, double reference) const {
    const TTraceCurve& curve = Curve();
    const double from = curve.PlaceOf(reference);
    value = GetValueAtStimulus(reference);
    auto edges = BandEdges(curve, from, value + std::abs(threshold), true);
    // With a reference beside the notch the threshold counts from above.
    if (!edges) edges = NextNotch(curve, from, value - std::abs(threshold), RoundingOf(value, threshold));
    if (!edges) return false;
    left = curve.XAt(edges->Left);
    right = curve.XAt(edges->Right);
    return true;
}

TBandwidthResult TMeasurement::MarkerBandwidthSearch() const {
    if (!IsWhole()) return {false, None, None, None, None};
    const TTraceCurve& curve = Curve();
    TBandwidthResult result;
    if (FMarkers.BandwidthRef() == TBandwidthRef::Marker) {
        const TMarker* const marker = FMarkers.GetActiveMarker();
        if (!marker) return {};
        result.Reference = marker->Argument();
    } else {
        const bool maximum = FMarkers.BandwidthRef() == TBandwidthRef::Maximum;
        const auto extreme = maximum ? curve.Maximum(curve.Whole()) : curve.Minimum(curve.Whole());
        if (!extreme) return {};
        result.Reference = curve.XAt(extreme->Place);
    }
    const auto search = FMarkers.BandwidthType() == TBandwidthType::Bandpass ? &TMeasurement::SearchBandpass
                                                                             : &TMeasurement::SearchNotch;
    result.Found = (this->*search)(result.Low, result.High, result.Loss, FMarkers.BandwidthValue(), result.Reference);
    if (result.Low > result.High) std::swap(result.Low, result.High);  // the stimulus falls from left to right
    return result;
}

TFilterResult TMeasurement::FilterStatistics(double passLow, double passHigh, bool stopValid, double stopLow,
                                             double stopHigh) const {
    if (!IsWhole()) return {None, None, None};
    const TTraceCurve& curve = Curve();
    const TTraceCurve::TPart pass = curve.Between(passLow, passHigh);
    const auto least = curve.Minimum(pass), most = curve.Maximum(pass);
    if (!least || !most) return {};
    const auto rest = stopValid ? curve.Maximum(curve.Between(stopLow, stopHigh)) : std::nullopt;
    return {least->Value, most->Value - least->Value, rest ? least->Value - rest->Value : 0};
}

// ---- Analysis functions. They run when a client asks for it, never by themselves

void TMeasurement::SetFunctionType(const QString& name) {
    FSettings.FunctionType = name;
}

void TMeasurement::SetFunctionDomainOn(bool on) {
    FSettings.FunctionDomainOn = on;
    FView.TraceList().CoupleDomains();
}

void TMeasurement::SetFunctionDomain(double& end, double si) {
    if (!ReplaceNumber(end, StimulusFromSI(si))) return;
    FFunctionDomainUnit = AxisUnit();
    FView.TraceList().CoupleDomains();
}

void TMeasurement::SetFunctionDomainStart(double si) {
    SetFunctionDomain(FSettings.FunctionDomainStart, si);
}

void TMeasurement::SetFunctionDomainStop(double si) {
    SetFunctionDomain(FSettings.FunctionDomainStop, si);
}

void TMeasurement::SetFunctionPeakExcursion(double si) {
    ReplaceNumber(FSettings.FunctionPeakExcursion, ResponseFromSI(si));
}

void TMeasurement::SetFunctionTarget(double si) {
    ReplaceNumber(FSettings.FunctionTarget, ResponseFromSI(si));
}

void TMeasurement::SetFunctionPeakPolarity(TPolarity polarity) {
    Choose(FSettings.FunctionPeakPolarity, polarity, TPolarity::Both);
}

void TMeasurement::SetFunctionTargetTransition(TPolarity transition) {
    Choose(FSettings.FunctionTargetTransition, transition, TPolarity::Both);
}

double TMeasurement::GetFunctionDomainStart() const {
    return StimulusToSI(FSettings.FunctionDomainStart);
}

double TMeasurement::GetFunctionDomainStop() const {
    return StimulusToSI(FSettings.FunctionDomainStop);
}

double TMeasurement::GetFunctionPeakExcursion() const {
    return ResponseToSI(FSettings.FunctionPeakExcursion);
}

double TMeasurement::GetFunctionTarget() const {
    return ResponseToSI(FSettings.FunctionTarget);
}

void TMeasurement::CopyFunctionDomain(const TMeasurement& source) {
    FSettings.FunctionDomainStart = source.FSettings.FunctionDomainStart;
    FSettings.FunctionDomainStop = source.FSettings.FunctionDomainStop;
    FSettings.FunctionDomainOn = source.FSettings.FunctionDomainOn;
    FFunctionDomainUnit = source.FFunctionDomainUnit;
    FollowAxis();
}

std::span<const TComplex> TMeasurement::FunctionResults() const {
    return FFunctionResults;
}

void TMeasurement::ExecuteFunction() {
    const auto function = FindKeyword(FunctionNames, FSettings.FunctionType);
    if (!function) return;
    FFunctionResults.clear();
    if (!IsWhole()) return;
    const TTraceCurve& curve = Curve();
    TTraceCurve::TPart part = curve.Whole();
    if (FSettings.FunctionDomainOn) {
        part = curve.Between(FSettings.FunctionDomainStart, FSettings.FunctionDomainStop);
        if (part.From == part.To) return;
    }
    const auto add = [&](double value, double stimulus) {
        FFunctionResults.emplace_back(ResponseToSI(value), StimulusToSI(stimulus));
    };
    const auto addPoint = [&](int i) { add(curve.Y()[static_cast<size_t>(i)], curve.X()[static_cast<size_t>(i)]); };
    const auto peaks = [&] {
        return curve.Peaks(FSettings.FunctionPeakExcursion, FSettings.FunctionPeakPolarity, part);
    };
    switch (*function) {
        case TFunction::PTP:
            return add(curve.Statistics(part).PeakToPeak, 0);
        case TFunction::STDEV:
            return add(curve.Statistics(part).Deviation, 0);
        case TFunction::MEAN:
            return add(curve.Statistics(part).Mean, 0);
        case TFunction::MAX:
            if (const auto extreme = curve.Maximum(part)) add(extreme->Value, curve.XAt(extreme->Place));
            return;
        case TFunction::MIN:
            if (const auto extreme = curve.Minimum(part)) add(extreme->Value, curve.XAt(extreme->Place));
            return;
        case TFunction::APE:
            for (const int point : peaks()) addPoint(point);
            return;
        case TFunction::PEAK: {
            const std::vector<int> all = peaks();
            const bool lowest = FSettings.FunctionPeakPolarity == TPolarity::Negative;
            if (const int* const point = ExtremePoint(curve, all, lowest)) addPoint(*point);
            return;
        }
        case TFunction::ATAR:
            for (const double place :
                 curve.Crossings(FSettings.FunctionTarget, FSettings.FunctionTargetTransition, LongestStep(), part))
                add(FSettings.FunctionTarget, curve.XAt(place));
            return;
    }
}
