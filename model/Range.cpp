#include "model/Range.h"

#include <utility>

#include "foundation/Errors.h"
#include "foundation/TextConversions.h"
#include "foundation/Waits.h"
#include "instrument/Instrument.h"

TRange::TRange(TCalKitsModule& kits)
    : FKits(kits),
      FSystemZ0(kits.SystemZ0()),
      FSettings(DefaultRangeSettings(kits.Instrument())),
      FSimulation(FSettings, kits) {
    FKitsListener = kits.OnChange.Listen([this] {
        const double before = std::exchange(FSystemZ0, FKits.SystemZ0());
        if (FSystemZ0 == before) return;
        if (FSettings.ZConvEnabled) ReapplyFixtureSimulation();
        OnChange();
    });
}

TRange::~TRange() = default;

std::unique_ptr<TRange> TRangeCopy(const TRange& source) {
    std::unique_ptr<TRange> copy(New<TRange>(source.Owner(), source.FKits));
    copy->FSettings = source.FSettings;
    TRangeSettings& settings = copy->FSettings;
    settings.NPoints = source.GetPoints();
    settings.VVMMeasMode = TVVMMeasMode::S11;
    settings.FreqCenterPriority = settings.PowerCenterPriority = settings.SegmentCenterPriority = false;
    copy->FSimulation.TakeNetworks(source.FSimulation);
    // What was planned for the source need not be planned again.
    copy->FPoints.Plan = source.FPoints.Plan;
    return copy;
}

TRangeUpdate::~TRangeUpdate() {
    GuardedEvent([this] { FRange.EndUpdate(); });
}

const TModelFacts& TRange::Facts() const noexcept {
    return Instrument().Device.Facts();
}

const TFPoints& TRange::Points() const {
    Update();
    return FPoints;
}

TFPoints& TRange::MutablePoints() {
    Update();
    return FPoints;
}

void TRange::EndUpdate() {
    if (FUpdateCount == 0 || --FUpdateCount > 0) return;
    RebuildPoints();
    OnChange();
}

void TRange::RebuildPoints() {
    // The limits of the analyzer may have changed since the settings were made.
    const double lowest = GetMinFrequencyLimit(), highest = GetMaxFrequencyLimit();
    FSettings.MinFrequency = Limit(FSettings.MinFrequency, lowest, highest);
    FSettings.MaxFrequency = Limit(FSettings.MaxFrequency, lowest, highest);
    const double weakest = GetMinPowerLimit(), strongest = GetMaxPowerLimit();
    FSettings.MinPower = Limit(FSettings.MinPower, weakest, strongest);
    FSettings.MaxPower = Limit(FSettings.MaxPower, weakest, strongest);

    FStale = StaleList;
    CurrentPoint = 0;
    FAverageCounter = 0;
    LimitPass = LimitFail = false;
    ++FPointsRevision;
    ++FFrameRevision;
    ++FDataRevision;
    if (FSettings.SweepMode == TSweepMode::LIN || FSettings.SweepMode == TSweepMode::LOG ||
        FSettings.SweepMode == TSweepMode::Service)
        FOMAdjustTime = TickMs();
    Restart();
}

void TRange::BringUpToDate() {
    // The flags go first: whoever is told about a new list reads it.
    const unsigned stale = std::exchange(FStale, 0U);
    if (stale & StaleList) {
        BuildPoints();
        return;
    }
    if (stale & StalePowers) FillPowersAndFilters();
    if (stale & StaleResults) RecomputeResults();
}

void TRange::Restart() {
    if (FUpdateCount == 0) OnRestart();
}

void TRange::Changed(TEffect effect) {
    if (effect == TEffect::Points) RebuildPoints();
    if (effect == TEffect::Data) {
        ++FFrameRevision;
        FAverageCounter = 0;
        Restart();
    }
    OnChange();
}

void TRange::SetActive(bool value) noexcept {
    if (value == FActive) return;
    FActive = value;
    FAverageCounter = 0;
}

void TRange::SetApplyCorrections(bool value) noexcept {
    if (value == FApplyCorrections) return;
    FApplyCorrections = value;
    FAverageCounter = 0;
}

void TRange::SetSourcePortUsed(int s, bool value) {
    if (s < 0 || s > 1) return;
    bool& used = FSourcePortUsed[static_cast<size_t>(s)];
    if (value == used) return;
    used = value;
    ++FFrameRevision;
    Restart();
}

void TRange::RestartSteps() noexcept {
    StepIndex = 0;
    FAverageCounter = 0;
    CurrentPoint = 0;
    ++FFrameRevision;
}

void TRange::SetPowerMeasurement(bool value) {
    if (value == FPowerMeasurement) return;
    FPowerMeasurement = value;
    RestartSteps();
    Restart();
}

void TRange::SetPowerMeasurementPort(int s) {
    s = Limit(s, 0, 1);
    if (s == FPowerMeasurementPort) return;
    FPowerMeasurementPort = s;
    if (!FPowerMeasurement) return;
    RestartSteps();
    Restart();
}

void TRange::SetVCOCalibrationMode(bool value) noexcept {
    if (value == FVCOCalibrationMode) return;
    FVCOCalibrationMode = value;
    RestartSteps();
}

void TRange::SetPointAuxValue(int s, int i, TComplex value) {
    MutablePoints().Aux[static_cast<size_t>(s)][static_cast<size_t>(i)] = value;
}

void TRange::SetPointLevel(int s, int i, double dbm) {
    MutablePoints().Level[static_cast<size_t>(s)][static_cast<size_t>(i)] = dbm;
}

double TRange::GetPointLevel(int s, int i) const {
    return Points().Level[static_cast<size_t>(s)][static_cast<size_t>(i)];
}
