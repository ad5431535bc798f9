#include "commands/System.h"

#include "foundation/Files.h"
#include "foundation/RemoteErrors.h"
#include "instrument/Instrument.h"
#include "procedures/Procedures.h"
#include "program/Program.h"
#include "sweep/ScannerModule.h"

QCoro::Task<> Reset(TProgram& program) {
    co_await program.StateFiles.Preset();
    program.ScannerModule.Scanner.SetTriggerMode(TTriggerMode::Hold);
}

QString SelfTest(const TProgram& program) {
    const TScannerModule& module = program.ScannerModule;
    if (!module.Scanner.Ready()) return QStringLiteral("Not ready");
    QString failures;
    if (!program.Instrument.Device.DemoMode()) {
        if (!module.Driver().FactoryTerms()) failures += u"System Cal Failure;";
        if (module.Driver().PowerCalFailed()) failures += u"Power Cal Failure;";
        if (module.Scanner.LevelOverload() || module.Scanner.Port1Overload() || module.Scanner.Port2Overload())
            failures += u"Overload;";
    }
    return failures.isEmpty() ? QStringLiteral("No failures") : failures;
}

QString FactoryCalibrationDate(const TProgram& program, TFactoryCalibration which) {
    const QDateTime date = which == TFactoryCalibration::Power ? program.ScannerModule.Factory.PowerCalDate
                                                               : program.Procedures.Flash.FactoryCalibr.Origin().Time;
    return date.isValid() ? date.toString(QStringLiteral("yyyy, MM, dd")) : QStringLiteral(", , ");
}

static QString BackupFile(const QString& name) {
    return CompleteFileName(name, DataFolder(), u".bin");
}

QCoro::Task<> BackupInstrumentMemory(TProgram& program, QString name) {
    const bool done = co_await program.Procedures.Flash.Backup(BackupFile(name));
    RefuseUnless(done);
}

QCoro::Task<> RestoreInstrumentMemory(TProgram& program, QString name) {
    const bool done = co_await program.Procedures.Flash.Restore(BackupFile(name));
    RefuseUnless(done);
}

void SetDemo(TProgram& program, bool on) {
    TDevice& device = program.Instrument.Device;
    on = on && !device.DemoLocked();
    if (on == device.DemoMode()) return;
    program.ProgramRun.RestartProgramFor([&device, on] { device.SetDemoMode(on); });
}

void LockDemo(TProgram& program) {
    TDevice& device = program.Instrument.Device;
    if (device.DemoLocked()) return;
    device.SetDemoLocked(true);
    try {
        SetDemo(program, false);
    } catch (...) {
        device.SetDemoLocked(false);
        throw;
    }
}

void SetModelFamily(TProgram& program, int family) {
    TDevice& device = program.Instrument.Device;
    if (family == device.ModelFamily()) return;
    program.ProgramRun.RestartProgramFor([&device, family] { device.SetModelFromFamily(family); });
}
