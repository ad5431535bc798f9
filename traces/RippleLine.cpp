#include "traces/RippleLine.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "foundation/FastIni.h"
#include "model/SettingKeys.h"
#include "traces/Measurement.h"
#include "traces/RangeView.h"
#include "traces/Setters.h"

TRippleLine::TRippleLine(TMeasurement& trace) noexcept : TTraceTest(trace, &TTraceSettings::RippleTest) {}

// ---- Table

void TRippleLine::SetStimulus(double RippleSegment::*end, int i, double value) {
    if (!FTable.SetStimulus(end, i, value)) return;
    FMeasuredRevision = 0;
    StimuliChanged();
}

void TRippleLine::SetBegArgument(int i, double value) {
    SetStimulus(&RippleSegment::BegArgument, i, value);
}

void TRippleLine::SetEndArgument(int i, double value) {
    SetStimulus(&RippleSegment::EndArgument, i, value);
}

void TRippleLine::SetRippleLimit(int i, double value) {
    RippleSegment* const segment = FTable.Find(i);
    if (segment && ReplaceResponse(segment->RippleLimit, value)) Changed();
}

void TRippleLine::SetRippleType(int i, int type) {
    RippleSegment* const segment = FTable.Find(i);
    if (segment && (type == 0 || type == 1) && Replace(segment->RippleType, type)) Changed();
}

void TRippleLine::AddSegment(int i) {
    FTable.Add(i, FTrace.GetStimulusValue(0));
    FMeasuredRevision = 0;
    StimuliChanged();
}

void TRippleLine::DeleteSegment(int i) {
    if (FTable.Delete(i)) Changed();
}

void TRippleLine::Clear() {
    FTable.Clear();
    Changed();
}

void TRippleLine::ScaleStimuli(double factor) {
    FTable.ScaleStimuli(factor);
    FMeasuredRevision = 0;
}

// ---- Test

const TTestTable<TRippleLine::RippleSegment>& TRippleLine::Measured() const {
    constexpr uint64_t noSweep = std::numeric_limits<uint64_t>::max();
    const uint64_t revision = FTrace.TestRevision();
    const uint64_t sweep = FTrace.SweepComplete() ? revision : noSweep;
    if (sweep == FMeasuredRevision) return FTable;
    auto& self = const_cast<TRippleLine&>(*this);
    self.FMeasuredRevision = sweep;
    const TTraceCurve& curve = FTrace.Curve();
    std::vector<int> gaps;
    for (int i = 0; i < curve.Count(); ++i)
        if (std::isnan(curve.Y()[static_cast<size_t>(i)])) gaps.push_back(i);
    for (RippleSegment& segment : self.FTable.Rows()) {
        const TPointRun points = curve.PointsBetween(segment.BegArgument, segment.EndArgument);
        const auto bounds = curve.Bounds(points);
        const bool any = sweep != noSweep && bounds.Low <= bounds.High;
        segment.MeasuredMin = any ? bounds.Low : 0;
        segment.MeasuredMax = any ? bounds.High : 0;
        const auto gap = std::ranges::lower_bound(gaps, points.First);
        segment.Gap = sweep != noSweep && gap != gaps.end() && points.Contains(*gap);
    }
    return FTable;
}

void TRippleLine::Judge(const TTraceCurve&, std::vector<int>& failures) {
    const std::span<const RippleSegment> segments = Segments();
    for (size_t i = 0; i < segments.size(); ++i)
        if (segments[i].Fails()) failures.push_back(static_cast<int>(i));
}

// ---- State and table files

namespace {

template <class TSegment, class F>
void ForEachSetting(TSegment& segment, int i, F visit) {
    const auto key = [i](const QString& name) { return name + QString::number(i); };
    visit(key(QStringLiteral("RippleBegArgument")), segment.BegArgument);
    visit(key(QStringLiteral("RippleEndArgument")), segment.EndArgument);
    visit(key(QStringLiteral("RippleLimit")), segment.RippleLimit);
}

const auto TypeKey = QStringLiteral("RippleType");
const auto UnitKey = QStringLiteral("RippleUnit");

}  // namespace

void TRippleLine::WriteToIni(TFastIni& ini, const QString& section) const {
    IniWriteIntegerIfNotDefault(ini, section, QStringLiteral("RippleCount"), SegmentCount(), 0);
    if (SegmentCount() > 0) WriteUnit(ini, section, UnitKey);
    for (int i = 0; i < SegmentCount(); ++i) {
        const RippleSegment segment = InOrder(FTable.Get(i));
        ForEachSetting(segment, i, [&](const QString& key, double value) { ini.WriteFloat(section, key, value); });
        ini.WriteInteger(section, TypeKey + QString::number(i), segment.RippleType);
    }
}

void TRippleLine::ReadFromIni(const TFastIni& ini, const QString& section) {
    FTable.Clear();
    const int count = ini.ReadInteger(section, QStringLiteral("RippleCount"), 0);
    for (int i = 0; i < count && ini.ValueExists(section, TypeKey + QString::number(i)); ++i) {
        RippleSegment segment;
        ForEachSetting(segment, i, [&](const QString& key, double& value) { value = ini.ReadFloat(section, key, 0); });
        segment.RippleType = ini.ReadInteger(section, TypeKey + QString::number(i), 0) == 1;
        FTable.Append(segment);
    }
    FMeasuredRevision = 0;
    SettingsRead(ini, section, UnitKey, FTrace.AxisUnit());
}
