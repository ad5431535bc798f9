#include "model/CalKits.h"

#include "foundation/FastIni.h"
#include "foundation/NumericHelpers.h"
#include "foundation/TextConversions.h"
#include "instrument/Instrument.h"

namespace {

const auto Section = QStringLiteral("Network analyzer");
const auto ImpedanceKey = QStringLiteral("SystemZ0");

double DefaultZ0(const TInstrument& instrument) noexcept {
    return instrument.Device.ModelIndex() == 4 ? 75 : 50;
}

}  // namespace

TCalKitsModule::TCalKitsModule(TInstrument& instrument) : FInstrument(instrument), FSystemZ0(DefaultZ0(instrument)) {}

void TCalKitsModule::SetSystemZ0(double ohm) {
    if (SameValue(ohm, FSystemZ0)) return;
    FSystemZ0 = Limit(ohm, 0.001, 10000.0);
    OnChange();
}

void TCalKitsModule::SaveSettings(TFastIni& ini) const {
    ini.WriteFloat(Section, ImpedanceKey, FSystemZ0);
}

void TCalKitsModule::LoadSettings(const TFastIni& ini) {
    SetSystemZ0(ini.ReadFloat(Section, ImpedanceKey, DefaultZ0(FInstrument)));
}
