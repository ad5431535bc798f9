#include "program/DemoChoice.h"

#include <optional>

#include "foundation/Settings.h"
#include "foundation/Waits.h"
#include "instrument/Discovery.h"
#include "instrument/Instrument.h"
#include "program/Program.h"
#include "sweep/ScannerModule.h"

namespace {

const QString Section = QStringLiteral("DemoMode");
const QString AutomaticKey = QStringLiteral("Automatic");

// The model index of an analyzer that is attached, whether it can be used or not.
QCoro::Task<std::optional<int>> AttachedModel(TWantedAnalyzer wanted) {
    return RunInThread([wanted] { return AttachedAnalyzer(wanted); });
}

}  // namespace

TDemoChoice::TDemoChoice(TProgram& program)
    : FProgram(program),
      FAutomatic(program.Settings.IsNew() || program.Settings.ReadBool(Section, AutomaticKey, false)) {
    // The program chose it the last time, not a person.
    if (FAutomatic && !program.Settings.IsNew()) program.Instrument.Device.SetDemoMode(false);
}

QCoro::Task<bool> TDemoChoice::Decide() {
    const TDevice& device = FProgram.Instrument.Device;
    const bool chosen =
        device.DemoMode() || device.DemoLocked() || device.RemoteUSBEnable() || device.AnalyzerSerial() != 0;
    FAutomatic = FAutomatic && !chosen;
    if (!FAutomatic) co_return false;
    const std::optional<int> model = co_await AttachedModel(TWantedAnalyzer(device));
    FAutomatic = !model;
    if (model) co_return false;
    FProgram.Instrument.Device.SetDemoMode(true);
    FChosen = true;
    FWatch = WatchUsb({}, [this](TUsbChange change) {
        if (change == TUsbChange::Arrived) StartTask(DeviceArrived());
    });
    co_return true;
}

QCoro::Task<> TDemoChoice::DeviceArrived() {
    const std::optional<int> model = co_await AttachedModel(TWantedAnalyzer(FProgram.Instrument.Device));
    if (!model || !FAutomatic) co_return;
    FAutomatic = false;
    FWatch.reset();
    // Until the program has started anew it measures nothing: readings of the emulated analyzer would pass for real
    // ones.
    FProgram.ScannerModule.Scanner.CloseLink();
    FProgram.Instrument.Device.SetDemoMode(false);
    FProgram.Instrument.Device.SetModelIndex(*model);
    FProgram.ProgramRun.OnNewHardware();
}

void TDemoChoice::SaveSettings(TFastIni& settings) const {
    const bool switchedOff = FChosen && !FProgram.Instrument.Device.DemoMode();
    settings.EraseSection(Section);
    // Always: an empty file is not written, and the next start would be a first one again.
    settings.WriteBool(Section, AutomaticKey, FAutomatic && !switchedOff);
}
