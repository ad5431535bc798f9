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

// The service grid: from a point on, the frequencies go up from `Start` in equal steps, in MHz.
struct TServiceBand {
    int First;
    double Start;
    double Step;
};
constexpr std::array<TServiceBand, 5> ServiceBands{
    {{0, 0.3, 0.05}, {14, 1, 0.1}, {34, 3, 1}, {131, 100, 2}, {231, 300, 5}}};
constexpr std::array<TServiceBand, 6> LowServiceBands{
    {{0, 0.009, 0.001}, {41, 0.05, 0.005}, {91, 0.3, 0.05}, {145, 3, 1}, {242, 100, 2}, {342, 300, 5}}};

std::span<const TServiceBand> ServiceGrid(int modelIndex) noexcept {
    if (modelIndex == 0 || modelIndex == 5 || modelIndex == 8) return ServiceBands;
    if (modelIndex == 6 || modelIndex == 11) return LowServiceBands;
    return {};
}

constexpr std::array<uint32_t, 5> AdjustPeriods = {3000, 10000, 30000, 100000, 300000};  // ms

constexpr int OffsetAdjustPoints = 33;

}  // namespace

double TRange::GridFrequency(int i) const {
    return Limit(UnlimitedGridFrequency(i), GetMinFrequencyLimit(), GetMaxFrequencyLimit());
}

double TRange::UnlimitedGridFrequency(int i) const noexcept {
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
            for (const auto& [first, start, step] : ServiceGrid(Instrument().Device.ModelIndex()))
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

// Puts a list of its own in place of that of the settings, all points at the output power.
void TRange::ReplaceList(std::vector<double> frequencies, TPointSettings settings) {
    FStale = 0;
    FWanted.clear();
    FMarkedPoints.clear();
    FSegmentFirst.clear();
    FPoints.Frequency = std::move(frequencies);
    if (FSettings.FOMState) FPoints.PortSetting = {settings, settings};
    FPoints.Setting = std::move(settings);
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
void TRange::BuildOffsetAdjustPoints(double center) {
    const double step = GetFrequencySpan() / (OffsetAdjustPoints - 1);
    std::vector<double> offsets;
    for (int i = 0; i < OffsetAdjustPoints; ++i) offsets.push_back((i - OffsetAdjustPoints / 2) * step);
    TPointSettings settings;
    if (Kind() == TModelKind::ZM4800) settings = PlanZM4800Offsets(center, offsets);
    for (double& f : offsets) f += center;
    ReplaceList(std::move(offsets), std::move(settings));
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
