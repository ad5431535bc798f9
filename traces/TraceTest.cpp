#include "traces/TraceTest.h"

#include "model/SettingKeys.h"
#include "traces/Measurement.h"
#include "traces/RangeView.h"

void TTraceTest::Changed() {
    FJudged = 0;
    FTrace.View().Changed();
}

void TTraceTest::StimuliChanged() {
    FUnit = FTrace.AxisUnit();
    Changed();
}

void TTraceTest::FollowAxis() {
    const double factor = FTrace.UnitFactor(FUnit);
    if (factor == 1) return;
    FUnit = FTrace.AxisUnit();
    ScaleStimuli(factor);
    FJudged = 0;
}

void TTraceTest::WriteUnit(TFastIni& ini, const QString& section, const QString& key) const {
    ini.WriteInteger(section, key, static_cast<int>(FUnit));
}

void TTraceTest::SettingsRead(const TFastIni& ini, const QString& section, const QString& unitKey,
                              TTraceAxis::TUnit usual) {
    TSettingReader{ini, section}(unitKey, FUnit, usual, TBounds{0, 5});
    FollowAxis();
    FJudged = 0;
}

bool TTraceTest::IsOn() const noexcept {
    return FTrace.Settings().*FIsOn;
}

void TTraceTest::Run() {
    if (!IsOn()) return;
    FJudged = FTrace.TestRevision();  // must come first, because TestRevision() may run this test, too
    FFailList.clear();
    if (FTrace.SweepComplete()) Judge(FTrace.Curve(), FFailList);
}

std::span<const int> TTraceTest::FailList() const {
    if (!IsOn()) return {};
    if (FTrace.TestRevision() != FJudged) const_cast<TTraceTest&>(*this).Run();
    return FFailList;
}
