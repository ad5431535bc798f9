#include "foundation/NumericHelpers.h"
#include "foundation/TextConversions.h"
#include "model/Range.h"
#include "model/SetterRules.h"

// The frequency offset: ports that work at frequencies of their own.

namespace {

constexpr double PerMHz = 1e7;  // frequencies are entered in steps of 0.1 Hz
constexpr int MostMultiplier = 1000;
constexpr int MostDivider = 1000;
constexpr double MostAdjustment = 0.5;  // MHz

double RoundAdjustment(double mhz) noexcept {
    return Limit(RoundToStep(mhz, PerMHz), -MostAdjustment, MostAdjustment);
}

}  // namespace

std::optional<TFrequencyOffset> TRange::FrequencyOffset() const {
    const TRangeSettings& s = FSettings;
    if (!s.FOMState) return std::nullopt;
    TFrequencyOffset offset{.Lowest = GetMinFrequencyLimit(), .Highest = GetMaxFrequencyLimit()};
    for (const size_t p : {0, 1})
        offset.Ports[p] = {s.FOMMultiplier[p], s.FOMDivider[p], s.FOMOffset[p],
                           PortFrequencyAdjustment(static_cast<int>(p))};
    return offset;
}

std::optional<TFrequencyOffset> TRange::OffsetOfPoints() const {
    const bool oneFrequency = FSettings.SweepMode == TSweepMode::VVM || FSettings.SweepMode == TSweepMode::POW;
    return oneFrequency ? std::nullopt : FrequencyOffset();
}

double TRange::PortFrequency(int port, double f) const {
    const size_t p = OffsetPortIndex(port);
    return FSettings.FOMState ? FrequencyOffset()->PortFrequency(p, f) : f;
}

double TRange::PortFrequencyAdjustment(int port) const {
    const size_t p = OffsetPortIndex(port);
    return FSettings.FOMState && FSettings.FOMAdjust && port == FSettings.FOMAdjPort ? FSettings.FOMAdjValue[p] : 0;
}

double TRange::StimulusFrequency(int port, double fPort) const {
    const size_t p = OffsetPortIndex(port);
    return FSettings.FOMState ? FrequencyOffset()->StimulusFrequency(p, fPort) : fPort;
}

void TRange::SetFOMState(bool value) {
    if (value) {
        // A network has no meaning between two frequencies.
        FSettings.ZConvEnabled = false;
        for (const size_t p : {0, 1}) FSettings.DeembEnabled[p] = FSettings.EmbEnabled[p] = false;
    }
    Assign(FSettings.FOMState, value);
}

void TRange::SetFOMOffset(int port, double mhz) {
    double& offset = FSettings.FOMOffset[OffsetPortIndex(port)];
    const double most = GetMaxFrequencyLimit();
    const double value = Limit(RoundToStep(mhz, PerMHz), -most, most);
    if (!SameValue(value, offset)) Assign(offset, value);
}

void TRange::SetFOMMultiplier(int port, int value) {
    Assign(FSettings.FOMMultiplier[OffsetPortIndex(port)], Limit(value, -MostMultiplier, MostMultiplier));
}

void TRange::SetFOMDivider(int port, int value) {
    Assign(FSettings.FOMDivider[OffsetPortIndex(port)], Limit(value, 1, MostDivider));
}

void TRange::SetFOMAdjust(bool value) {
    Assign(FSettings.FOMAdjust, value);
}

void TRange::SetFOMAutoAdjust(bool value) {
    Assign(FSettings.FOMAutoAdjust, value);
}

void TRange::SetFOMAdjustPort(int port) {
    Assign(FSettings.FOMAdjPort, Limit(port, 0, 1));
}

void TRange::SetFOMAdjustPeriod(int index) {
    Assign(FSettings.FOMAdjPeriod, index);
}

void TRange::SetFOMAdjustValue(int port, double mhz) {
    double& adjustment = FSettings.FOMAdjValue[OffsetPortIndex(port)];
    const double value = RoundAdjustment(mhz);
    if (!SameValue(value, adjustment)) Assign(adjustment, value);
}

void TRange::FollowConverter(int port, double mhz) {
    const int count = PointCount();
    FSettings.FOMAdjValue[OffsetPortIndex(port)] = RoundAdjustment(mhz);
    FContent = ContentOf(FSettings, FrequencyOffset());
    MarkPlan();
    // The synthesizers may leave out other points now.
    if (PointCount() != count) Restart();
    OnChange();
}

void TRange::SetPortStartFrequency(int port, double mhz) {
    SetPortEnd(OffsetPortIndex(port), mhz, FSettings.MinFrequency, FSettings.MaxFrequency);
}

void TRange::SetPortStopFrequency(int port, double mhz) {
    SetPortEnd(OffsetPortIndex(port), mhz, FSettings.MaxFrequency, FSettings.MinFrequency);
}

// Meets the frequency exactly at one end of the sweep and, as far as a whole multiplier can, keeps that at the other.
void TRange::SetPortEnd(size_t p, double mhz, double end, double otherEnd) {
    const int port = static_cast<int>(p);
    const double f = Limit(RoundToStep(mhz, PerMHz), GetMinFrequencyLimit(), GetMaxFrequencyLimit());
    if (SameValue(PortFrequency(port, end), f, 1e-7)) return;
    int& multiplier = FSettings.FOMMultiplier[p];
    const int divider = FSettings.FOMDivider[p];
    if (otherEnd != end) multiplier = ToInt((PortFrequency(port, otherEnd) - f) * divider / (otherEnd - end));
    FSettings.FOMOffset[p] = f - multiplier * end / divider;
    Changed();
}
