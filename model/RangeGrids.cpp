#include <algorithm>
#include <array>
#include <cmath>
#include <span>

#include "foundation/NumericHelpers.h"
#include "foundation/TextConversions.h"
#include "instrument/Instrument.h"
#include "model/Range.h"

// Frequencies of the points by sweep type, and the lists on which the analyzer adjusts itself.

namespace {

constexpr std::array<uint32_t, 5> AdjustPeriods = {3000, 10000, 30000, 100000, 300000};  // ms

constexpr int OffsetAdjustPoints = 33;

}  // namespace

double TRange::GridFrequency(int i) const noexcept {
    const TRangeSettings& s = FSettings;
    double f = s.MinFrequency;
    switch (s.SweepMode) {
        case TSweepMode::LIN:
            f += i * GetFrequencySpan() / (s.NPoints - 1);
            break;
        case TSweepMode::LOG:
            f *= std::exp2(std::log2(s.MaxFrequency / s.MinFrequency) * i / (s.NPoints - 1));
            break;
        case TSweepMode::VVM:
            f = s.VVMFrequency;
            break;
        case TSweepMode::Service:
            for (const auto& [first, start, step] : Instrument().Planner().Limits().ServiceGrid)
                if (i >= first) f = start + step * (i - first);
            break;
        case TSweepMode::SEGM:
            break;
        case TSweepMode::POW:
            f = s.FixedFreq;
            break;
    }
    return f;
}

void TRange::ReplacePoints(std::shared_ptr<const TPointPlan> plan) {
    FStale = 0;
    FSegmentFirst.clear();
    TakePlan(std::move(plan));
    ResetMeasuredData();
    FPoints.Power.assign(FPoints.Frequency.size(), FSettings.OutputPower);
    FPoints.IFBW.clear();
    for (const double f : FPoints.Frequency)
        FPoints.IFBW.push_back(LimitIFBWForFrequency(FSettings.CommonIFBW, f * 1e6));
    CurrentPoint = 0;
    FAverageCounter = 0;
    ++FPointsRevision;
    ++FFrameRevision;
    ++FDataRevision;
}

// A narrow sweep over the port that is adjusted, while the other one stands still.
void TRange::BuildOffsetAdjustPoints(double center, double span) {
    const double step = span / (OffsetAdjustPoints - 1);
    const double source = PortFrequency(0, center) + PortFrequencyAdjustment(0);
    const double receiver = PortFrequency(1, center) + PortFrequencyAdjustment(1);
    auto plan = std::make_shared<TPointPlan>();
    std::vector<TPortFrequencies> points;
    for (int i = 0; i < OffsetAdjustPoints; ++i) {
        const double offset = (i - OffsetAdjustPoints / 2) * step;
        plan->Frequency.push_back(center + offset);
        points.push_back(FSettings.FOMAdjPort == 0 ? TPortFrequencies{source + offset, receiver}
                                                   : TPortFrequencies{source, receiver + offset});
    }
    plan->Settings[0] = Instrument().Planner().PlanPairs(points);
    ReplacePoints(std::move(plan));
}

int TRange::FindMaxLevelPoint(int r) const {
    const TFPoints& points = Points();
    int best = 0;
    for (int i = 1; i < points.Count(); ++i)
        if (std::norm(points.Raw.At(r, 0, i)) > std::norm(points.Raw.At(r, 0, best))) best = i;
    return best;
}

double TRange::MaxLevelPointFrequency() const {
    return Points().Frequency[static_cast<size_t>(FindMaxLevelPoint(1))];
}

// The vertex of a parabola through the levels around the strongest point.
double TRange::FindPeakFrequency() const {
    const TFPoints& points = Points();
    const int best = FindMaxLevelPoint(1);
    const double f = points.Frequency[static_cast<size_t>(best)];
    std::vector<double> x, y;
    for (int i = std::max(best - 16, 0); i < std::min(best + 17, points.Count()); ++i) {
        x.push_back(points.Frequency[static_cast<size_t>(i)] - f);
        y.push_back(10 * std::log10(std::norm(points.Raw.At(1, 0, i))));
    }
    if (x.size() < 4) return f;
    const TParabolaFit fit = FitParabola(x, y);
    const double peak = f - fit.B / (2 * fit.A);
    return std::isfinite(peak) ? peak : f;
}

bool TRange::CheckFOMAutoAdjust(uint32_t nowMs) const noexcept {
    if (!FSettings.FOMState || !FSettings.FOMAdjust || !FSettings.FOMAutoAdjust) return false;
    const auto index = static_cast<size_t>(FSettings.FOMAdjPeriod);
    const uint32_t period = AdjustPeriods[index < AdjustPeriods.size() ? index : 1];
    return nowMs - FOMAdjustTime >= period;
}
