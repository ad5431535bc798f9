#include "commands/System.h"

#include "foundation/Errors.h"
#include "instrument/Instrument.h"
#include "sweep/ScannerModule.h"
#include "ui/MainModule.h"

QCoro::Task<> Reset(TMainModule& main) {
    co_await main.StateFiles.Preset();
    main.ScannerModule.Scanner.SetTriggerMode(TTriggerMode::Hold);
}

QString SelfTest(const TMainModule& main) {
    const TScannerModule& module = main.ScannerModule;
    if (!main.InstrumentStatus.InstrumentReady()) return QStringLiteral("Not ready");
    QString failures;
    if (!main.Instrument.Device.DemoMode()) {
        if (!module.Factory.ErrorTerms) failures += u"System Cal Failure;";
        if (module.Factory.PowerCalFailed()) failures += u"Power Cal Failure;";
        if (module.Scanner.LevelOverload() || module.Scanner.Port1Overload() || module.Scanner.Port2Overload())
            failures += u"Overload;";
    }
    return failures.isEmpty() ? QStringLiteral("No failures") : failures;
}

void SetDemo(TMainModule& main, bool on) {
    TDevice& device = main.Instrument.Device;
    on = on && !device.DemoLocked();
    if (on == device.DemoMode()) return;
    if (!main.ProgramRun.RestartProgramFor([&device, on] { device.SetDemoMode(on); }))
        throw TAbortError(200, QStringLiteral("Execution error"));
}

void LockDemo(TMainModule& main) {
    TDevice& device = main.Instrument.Device;
    if (device.DemoLocked()) return;
    device.SetDemoLocked(true);
    try {
        SetDemo(main, false);
    } catch (...) {
        device.SetDemoLocked(false);
        throw;
    }
}
