#include "traces/PeakLimit.h"

#include <algorithm>
#include <cmath>

#include "foundation/FastIni.h"
#include "foundation/TextConversions.h"
#include "model/Range.h"
#include "model/SettingKeys.h"
#include "traces/Measurement.h"
#include "traces/RangeView.h"
#include "traces/Setters.h"

TPeakLimit::TPeakLimit(TMeasurement& trace)
    : FTrace(trace),
      FBegArgument(trace.Range().GetMinFrequencyLimit()),
      FEndArgument(trace.Range().GetMaxFrequencyLimit()) {}

void TPeakLimit::Changed() {
    FTestStale = true;
    FTrace.View().Changed();
}

void TPeakLimit::SetPeakLimType(TPeakLimType type) {
    if (Choose(FPeakLimType, type, TPeakLimType::Response)) Changed();
}

void TPeakLimit::SetPeakLimPolarity(int polarity) {
    if ((polarity == 0 || polarity == 1) && Replace(FPeakLimPolarity, polarity)) Changed();
}

double TPeakLimit::LimitArgument(double value) const {
    if (FTrace.Axis().Unit != TTraceAxis::TUnit::MHz) return value;
    return Limit(value, FTrace.Range().GetMinFrequencyLimit(), FTrace.Range().GetMaxFrequencyLimit());
}

void TPeakLimit::SetBegArgument(double value) {
    if (std::isnan(value) || !Replace(FBegArgument, LimitArgument(value))) return;
    FEndArgument = std::max(FEndArgument, FBegArgument);
    Changed();
}

void TPeakLimit::SetEndArgument(double value) {
    if (std::isnan(value) || !Replace(FEndArgument, LimitArgument(value))) return;
    FBegArgument = std::min(FBegArgument, FEndArgument);
    Changed();
}

void TPeakLimit::SetBegValue(double value) {
    if (ReplaceResponse(FBegValue, value)) Changed();
}

void TPeakLimit::SetEndValue(double value) {
    if (ReplaceResponse(FEndValue, value)) Changed();
}

// ---- Test

void TPeakLimit::PeakLimitTest() {
    FTrace.UpdatePending();  // which may run this test
    FTestStale = false;
    FFailList.clear();
    if (!FTrace.Settings().PeakLimitTest || !FTrace.SweepComplete()) return;
    const TTraceCurve& curve = FTrace.Curve();
    const auto peak = FPeakLimPolarity == 1 ? curve.Maximum(curve.Whole()) : curve.Minimum(curve.Whole());
    if (!peak) return;
    const int point = ToInt(peak->Place);
    const bool stimulusFits = curve.PointsBetween(FBegArgument, FEndArgument).Contains(point);
    const double rounding = RoundingOf(peak->Value, 0);
    const bool responseFits = peak->Value >= std::min(FBegValue, FEndValue) - rounding &&
                              peak->Value <= std::max(FBegValue, FEndValue) + rounding;
    if ((FPeakLimType != TPeakLimType::Response && !stimulusFits) ||
        (FPeakLimType != TPeakLimType::Stimulus && !responseFits))
        FFailList.push_back(point);
}

std::span<const int> TPeakLimit::FailList() const {
    FTrace.UpdatePending();
    if (FTestStale) const_cast<TPeakLimit&>(*this).PeakLimitTest();
    return FTrace.SweepComplete() ? FFailList : std::span<const int>();
}

bool TPeakLimit::Failed() const {
    return FTrace.Settings().PeakLimitTest && !FailList().empty();
}

// ---- State files

template <class TLimit, class F>
void TPeakLimit::ForEachSetting(TLimit& limit, F visit) {
    const TRange& range = limit.FTrace.Range();
    visit(QStringLiteral("PeakLimType"), limit.FPeakLimType, TPeakLimType::Both, TBounds{0, 2});
    visit(QStringLiteral("PeakLimPolarity"), limit.FPeakLimPolarity, 1, TBounds{0, 1});
    visit(QStringLiteral("PeakBegArgument"), limit.FBegArgument, range.GetMinFrequencyLimit(), AnyValue);
    visit(QStringLiteral("PeakEndArgument"), limit.FEndArgument, range.GetMaxFrequencyLimit(), AnyValue);
    visit(QStringLiteral("PeakBegValue"), limit.FBegValue, -1000.0, AnyValue);
    visit(QStringLiteral("PeakEndValue"), limit.FEndValue, 1000.0, AnyValue);
}

void TPeakLimit::WriteToIni(TFastIni& ini, const QString& section) const {
    ForEachSetting(*this, TSettingWriter{ini, section});
}

void TPeakLimit::ReadFromIni(const TFastIni& ini, const QString& section) {
    ForEachSetting(*this, TSettingReader{ini, section});
    if (FBegArgument > FEndArgument) std::swap(FBegArgument, FEndArgument);
    // The next sweep is the first to be tested by it.
    FFailList.clear();
    FTestStale = false;
}
