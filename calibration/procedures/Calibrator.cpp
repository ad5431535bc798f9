#include "calibration/procedures/Calibrator.h"

#include <algorithm>
#include <utility>

#include "calibration/procedures/Procedures.h"
#include "instrument/Instrument.h"
#include "sweep/ScannerModule.h"
#include "traces/Channels.h"

TCalibrator::TCalibrator(TProcedures& procedures)
    : FProcedures(procedures),
      FModule(procedures.Channels.ScannerModule),
      FFormerServices(std::exchange(FModule.Scanner.Services, this)) {}

TCalibrator::~TCalibrator() {
    FModule.Scanner.Services = FFormerServices;
}

// ---- Switches

void TCalibrator::SetRetainCalibration(bool on) {
    if (std::exchange(FRetainCalibration, on) != on) OnChange();
}

void TCalibrator::SetSystemCorrectionDisabled(bool disabled) {
    if (std::exchange(FModule.Switches.SystemCorrectionDisabled, disabled) != disabled) OnChange();
}

void TCalibrator::SetUserCorrectionDisabled(bool disabled) {
    if (std::exchange(FModule.Switches.UserCorrectionDisabled, disabled) == disabled) return;
    FProcedures.Channels.UpdateAllCorrectionStates();
    OnChange();
}

void TCalibrator::SetReceiverCorrectionFlag(bool disabled) {
    if (std::exchange(FModule.Switches.ReceiverCorrectionDisabled, disabled) == disabled) return;
    OnChange();
    FModule.Scanner.StopSweep();
    FModule.Scanner.StartSweep(0);
}

void TCalibrator::SetFactoryPowerCorrectionDisabled(bool disabled) {
    if (std::exchange(FModule.Switches.FactoryPowerCorrectionDisabled, disabled) == disabled) return;
    OnChange();
    RestartWithNewPowers();
}

void TCalibrator::SetUserPowerCorrectionDisabled(bool disabled) {
    if (std::exchange(FModule.Switches.UserPowerCorrectionDisabled, disabled) == disabled) return;
    FProcedures.Channels.UpdateAllPowerCorrectionStates();
    OnChange();
    RestartWithNewPowers();
}

void TCalibrator::RestartWithNewPowers() {
    FModule.Scanner.StopSweep();
    FModule.Scanner.RebuildAll();
    FModule.Scanner.StartSweep(0);
}

// ---- Ports

TPortPair TCalibrator::SelectedPortPath() const noexcept {
    if (FModule.Instrument.Device.Facts().Ports < 4) return {1, 0};
    return {2 + (FPortSelection & 1), FPortSelection >> 1};
}

void TCalibrator::SetPortSelection(int path) {
    const int limited = std::clamp(path, 0, 3);
    if (std::exchange(FPortSelection, limited) == limited) return;
    FProcedures.Channels.UpdateAllCorrectionStates();
    OnChange();
}

void TCalibrator::SetPortPathFromPorts(int receiver, int source) noexcept {
    if (FModule.Instrument.Device.Facts().Ports < 4 || source < 0 || source > 1) return;
    FPortSelection = 2 * source + (receiver == 3);
}

void TCalibrator::SetPowerCalPort(int port) {
    const int limited = std::clamp(port, 0, 1);
    if (std::exchange(FPowerCalPort, limited) != limited) OnChange();
}
