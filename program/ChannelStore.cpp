#include "program/ChannelStore.h"

#include "foundation/FastIni.h"
#include "procedures/Calibrator.h"
#include "program/StateFiles.h"
#include "traces/RangeView.h"

static const QString Section = QStringLiteral("Channel");

TChannelStore::TChannelStore(const TCalibrator& calibrator) : FCalibrator(calibrator) {}
TChannelStore::~TChannelStore() = default;

void TChannelStore::Store(int i, const TRangeView& view, TSaveType type) {
    auto state = std::make_unique<TFastIni>();
    view.SaveChannelState(*state, Section, type);
    FRegisters.at(static_cast<size_t>(i)) = {std::move(state), type};
    OnChange();
}

void TChannelStore::Recall(int i, TRangeView& view) const {
    const TRegister& stored = FRegisters.at(static_cast<size_t>(i));
    if (!stored.State) return;
    const QStringList missing =
        view.LoadChannelState(*stored.State, Section, stored.Type, FCalibrator.RetainCalibration());
    view.ApplyRecalledState();
    RequireFixtures(missing);
}

void TChannelStore::ClearAll() {
    FRegisters = {};
    OnChange();
}
