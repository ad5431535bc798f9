#include "ui/DemoChoice.h"

#include <QFile>
#include <optional>

#include "foundation/FastIni.h"
#include "foundation/Files.h"
#include "foundation/Waits.h"
#include "instrument/Discovery.h"
#include "instrument/Instrument.h"
#include "ui/MainModule.h"

namespace {

const QString Section = QStringLiteral("DemoMode");
const QString AutomaticKey = QStringLiteral("Automatic");

// The model index of an analyzer that is attached, whether it can be used or not.
QCoro::Task<std::optional<int>> AttachedModel(TWantedAnalyzer wanted) {
    return RunInThread([wanted] { return AttachedAnalyzer(wanted); });
}

}  // namespace

void TDemoChoice::Load() {
    FAutomatic = !QFile::exists(SettingsFile()) || TFastIni(SettingsFile()).ReadBool(Section, AutomaticKey, false);
}

QCoro::Task<bool> TDemoChoice::Decide() {
    const TDevice& device = FMain.Instrument.Device;
    const bool chosen =
        device.DemoMode() || device.DemoLocked() || device.RemoteUSBEnable() || device.AnalyzerSerial() != 0;
    FAutomatic = FAutomatic && !chosen;
    if (!FAutomatic) co_return false;
    const std::optional<int> model = co_await AttachedModel(TWantedAnalyzer(device));
    FAutomatic = !model;
    if (model) co_return false;
    FMain.Instrument.Device.SetDemoMode(true);
    FChosen = true;
    FWatch = WatchUsb({}, [this](TUsbChange change) {
        if (change == TUsbChange::Arrived) StartTask(DeviceArrived());
    });
    co_return true;
}

QCoro::Task<> TDemoChoice::DeviceArrived() {
    const std::optional<int> model = co_await AttachedModel(TWantedAnalyzer(FMain.Instrument.Device));
    if (!model || !FAutomatic) co_return;
    FAutomatic = false;
    FWatch.reset();
    FMain.Instrument.Device.SetDemoMode(false);
    FMain.Instrument.Device.SetModelIndex(*model);
    FMain.ProgramRun.OnNewHardware();
}

void TDemoChoice::Save() {
    TDevice& device = FMain.Instrument.Device;
    // The user has switched it off meanwhile.
    if (FChosen && !device.DemoMode()) FAutomatic = false;
    if (FAutomatic) device.SetDemoMode(false);
    TFastIni ini(SettingsFile());
    ini.EraseSection(Section);
    // Always: an empty file is deleted, and the next start would count as the first again.
    ini.WriteBool(Section, AutomaticKey, FAutomatic);
    ini.UpdateFile();
}
