#include "model/MemoRange.h"

#include <algorithm>
#include <cmath>

#include "foundation/ByteBlocks.h"
#include "foundation/TextConversions.h"
#include "instrument/Instrument.h"
#include "model/Range.h"
#include "model/SettingKeys.h"

namespace {

constexpr qsizetype PointSize = 12;

// What a trace shows, by the number of its measuring mode.
enum TMode { S11 = 0, S21 = 1, A = 2, B = 3, Power = 4, R = 6, SPorts = 7, TPorts = 8, RPort = 9 };

bool IsMeasured(int mode) noexcept {
    return mode >= S11 && mode <= RPort && mode != 5;
}

TComplex MeasuredValue(const TFPoints& points, int mode, int r, int s, int i) {
    const auto source = static_cast<size_t>(s), point = static_cast<size_t>(i);
    switch (mode) {
        case A:
        case B:
        case TPorts:
            return points.Raw.At(r, s, i);
        case Power:
            return std::pow(10, points.Level[source][point] / 10);
        case R:
        case RPort:
            return points.Aux[source][point];
        default:
            return points.Result.At(r, s, i);
    }
}

template <class TSettings, class F>
void ForEachSetting(TSettings& s, const TInstrument& instrument, F visit) {
    const TRangeSettings def = DefaultRangeSettings(instrument);
    const TBounds frequencies{instrument.DeviceMinFrequency(), instrument.DeviceMaxFrequency()};
    const TBounds powers{instrument.DeviceMinPower(), instrument.DeviceMaxPower()};
    visit(QStringLiteral("SweepMode"), s.SweepMode, def.SweepMode, TBounds{0, 5});
    visit(QStringLiteral("MinFrequency"), s.MinFrequency, def.MinFrequency, frequencies);
    visit(QStringLiteral("MaxFrequency"), s.MaxFrequency, def.MaxFrequency, frequencies);
    visit(QStringLiteral("OutputPower"), s.OutputPower, def.OutputPower, powers);
    visit(QStringLiteral("MinPower"), s.MinPower, def.MinPower, powers);
    visit(QStringLiteral("MaxPower"), s.MaxPower, def.MaxPower, powers);
    visit(QStringLiteral("FixedFreq"), s.FixedFreq, def.FixedFreq, frequencies);
    visit(QStringLiteral("VVMFrequency"), s.VVMFrequency, def.VVMFrequency, frequencies);
}

}  // namespace

TMemoRange::TMemoRange(const TRange& range, int measMode, int r, int s)
    : FInstrument(&range.Instrument()), FSettings(range.Settings()) {
    if (!IsMeasured(measMode)) return;
    r = Limit(r, 0, 3);
    s = Limit(s, 0, 1);
    const TFPoints& points = range.Points();
    const bool overPower = FSettings.SweepMode == TSweepMode::POW, overTime = range.IsZeroSpan();
    FPoints.reserve(points.Frequency.size());
    for (int i = 0; i < points.Count(); ++i) {
        const auto point = static_cast<size_t>(i);
        const double x = overPower ? points.Power[point] : overTime ? range.GetPointTime(i) : points.Frequency[point];
        FPoints.push_back({static_cast<float>(x), MeasuredValue(points, measMode, r, s, i)});
    }
}

const TMemoPoint& TMemoRange::PointAt(int i) const noexcept {
    static constexpr TMemoPoint None;
    return FPoints.empty() ? None : FPoints[static_cast<size_t>(Limit(i, 0, Count() - 1))];
}

double TMemoRange::GetPointFrequency(int i) const noexcept {
    if (FSettings.SweepMode == TSweepMode::VVM) return FSettings.VVMFrequency;
    if (FSettings.SweepMode == TSweepMode::POW) return FSettings.FixedFreq;
    return GetStoredPointFrequency(i);
}

double TMemoRange::GetStoredPointFrequency(int i) const noexcept {
    return PointAt(i).Frequency;
}

TComplex TMemoRange::GetPointValue(int i) const noexcept {
    return PointAt(i).Value;
}

void TMemoRange::SetPointFrequency(int i, double value) noexcept {
    if (i >= 0 && i < Count()) FPoints[static_cast<size_t>(i)].Frequency = static_cast<float>(value);
}

void TMemoRange::SetPointValue(int i, TComplex value) noexcept {
    if (i >= 0 && i < Count()) FPoints[static_cast<size_t>(i)].Value = value;
}

void TMemoRange::SaveState(TFastIni& ini, const QString& section) const {
    ForEachSetting(FSettings, *FInstrument, TSettingWriter{ini, section});
    WriteSegments(ini, section, FSettings.Segments, *FInstrument);
}

void TMemoRange::LoadState(const TFastIni& ini, const QString& section) {
    ForEachSetting(FSettings, *FInstrument, TSettingReader{ini, section});
    FSettings.MaxFrequency = std::max(FSettings.MaxFrequency, FSettings.MinFrequency);
    FSettings.Segments = ReadSegments(ini, section, *FInstrument);
}

QByteArray TMemoRange::WriteToStream() const {
    QByteArray block;
    block.reserve(Count() * PointSize);
    for (const TMemoPoint& point : FPoints) {
        AppendNumber(block, point.Frequency);
        AppendNumber(block, static_cast<float>(20 * std::log10(std::abs(point.Value))));
        AppendNumber(block, static_cast<float>(std::arg(point.Value)));
    }
    return block;
}

void TMemoRange::ReadFromStream(QByteArrayView stream) {
    FPoints.clear();
    FPoints.reserve(static_cast<size_t>(stream.size() / PointSize));
    for (qsizetype at = 0; at + PointSize <= stream.size(); at += PointSize) {
        const double magnitude = std::pow(10, double{NumberAt<float>(stream, at + 4)} / 20);
        const double phase = NumberAt<float>(stream, at + 8);
        // Not std::polar, for which a damaged magnitude is undefined.
        FPoints.push_back({NumberAt<float>(stream, at), {magnitude * std::cos(phase), magnitude * std::sin(phase)}});
    }
}
