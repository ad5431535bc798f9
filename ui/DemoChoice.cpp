#include "ui/DemoChoice.h"

#include <QFile>

#include "foundation/FastIni.h"
#include "foundation/Files.h"
#include "foundation/Waits.h"
#include "instrument/Discovery.h"
#include "instrument/Instrument.h"
#include "ui/MainModule.h"

namespace {

const QString Section = QStringLiteral("DemoMode");
const QString AutomaticKey = QStringLiteral("Automatic");

QString SettingsFile() {
    return DataFolder(u"System") + QStringLiteral("Setup.dat");
}

QCoro::Task<bool> IsAnalyzerAttached(TWantedAnalyzer wanted) {
    wanted.Route = {};  // local USB, also while the emulated analyzer is in use
    return RunInThread([wanted] { return FindAnalyzer(wanted).has_value(); });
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
    const bool attached = co_await IsAnalyzerAttached(TWantedAnalyzer(device));
    FAutomatic = !attached;
    if (attached) co_return false;
    FMain.Instrument.Device.SetDemoMode(true);
    FWatch = WatchUsb({}, [this](TUsbChange change) {
        if (change == TUsbChange::Arrived) StartTask(DeviceArrived());
    });
    co_return true;
}

QCoro::Task<> TDemoChoice::DeviceArrived() {
    const bool attached = co_await IsAnalyzerAttached(TWantedAnalyzer(FMain.Instrument.Device));
    if (!attached || !FAutomatic) co_return;
    FAutomatic = false;
    FWatch.reset();
    FMain.Instrument.Device.SetDemoMode(false);
    FMain.ProgramRun.OnNewHardware();
}

void TDemoChoice::Save() {
    TDevice& device = FMain.Instrument.Device;
    FAutomatic = FAutomatic && device.DemoMode();
    if (FAutomatic) device.SetDemoMode(false);
    TFastIni ini(SettingsFile());
    ini.EraseSection(Section);
    // Always: a file that holds nothing is none, and the next start would be a first one again.
    ini.WriteBool(Section, AutomaticKey, FAutomatic);
    ini.UpdateFile();
}
