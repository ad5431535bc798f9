#include "traces/RippleLine.h"

#include <limits>

#include "foundation/FastIni.h"
#include "model/SettingKeys.h"
#include "traces/Measurement.h"
#include "traces/RangeView.h"
#include "traces/Setters.h"

void TRippleLine::Changed() {
    FTestStale = true;
    FMeasuredRevision = 0;
    FTrace.View().Changed();
}

void TRippleLine::SetBegArgument(int i, double value) {
    if (FTable.SetBegin(i, value)) Changed();
}

void TRippleLine::SetEndArgument(int i, double value) {
    if (FTable.SetEnd(i, value)) Changed();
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
    Changed();
}

void TRippleLine::DeleteSegment(int i) {
    if (FTable.Delete(i)) Changed();
}

void TRippleLine::Clear() {
    FTable.Clear();
    FFailList.clear();
    Changed();
}

// ---- Test

const TTestTable<TRippleLine::RippleSegment>& TRippleLine::Measured() const {
    constexpr uint64_t noSweep = std::numeric_limits<uint64_t>::max();
    const uint64_t revision = FTrace.SweepRevision();
    const uint64_t sweep = FTrace.SweepComplete() ? revision : noSweep;
    if (sweep == FMeasuredRevision) return FTable;
    auto& self = const_cast<TRippleLine&>(*this);
    self.FMeasuredRevision = sweep;
    const TTraceCurve& curve = FTrace.Curve();
    for (RippleSegment& segment : self.FTable.Rows()) {
        const auto bounds = curve.Bounds(curve.PointsBetween(segment.BegArgument, segment.EndArgument));
        const bool any = sweep != noSweep && bounds.Low <= bounds.High;
        segment.MeasuredMin = any ? bounds.Low : 0;
        segment.MeasuredMax = any ? bounds.High : 0;
    }
    return FTable;
}

void TRippleLine::RippleLimitTest() {
    FTrace.UpdatePending();  // which may run this test
    FTestStale = false;
    FFailList.clear();
    if (!FTrace.Settings().RippleTest || !FTrace.SweepComplete()) return;
    const std::span<const RippleSegment> segments = Segments();
    for (size_t i = 0; i < segments.size(); ++i)
        if (segments[i].Fails()) FFailList.push_back(static_cast<int>(i));
}

std::span<const int> TRippleLine::FailList() const {
    FTrace.UpdatePending();
    if (FTestStale) const_cast<TRippleLine&>(*this).RippleLimitTest();
    return FTrace.SweepComplete() ? FFailList : std::span<const int>();
}

bool TRippleLine::Passed() const {
    return !FTrace.Settings().RippleTest || FailList().empty();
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

}  // namespace

void TRippleLine::WriteToIni(TFastIni& ini, const QString& section) const {
    IniWriteIntegerIfNotDefault(ini, section, QStringLiteral("RippleCount"), SegmentCount(), 0);
    for (int i = 0; i < SegmentCount(); ++i) {
        const RippleSegment segment = FTable.Get(i);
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
    // The next sweep is the first to be tested by it.
    FFailList.clear();
    FMeasuredRevision = 0;
    FTestStale = false;
}
