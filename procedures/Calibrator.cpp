#include "procedures/Calibrator.h"

#include <algorithm>
#include <utility>

#include "instrument/Instrument.h"
#include "procedures/Procedures.h"
#include "sweep/ScannerModule.h"
#include "traces/Channels.h"

TCalibrator::TCalibrator(TProcedures& procedures)
    : AutoExtension(procedures, *this),
      FProcedures(procedures),
      FModule(procedures.Channels.ScannerModule),
      FFormerServices(std::exchange(FModule.Scanner.Services, this)) {}

TCalibrator::~TCalibrator() {
    FModule.Scanner.Services = FFormerServices;
}

void TCalibrator::SetRetainCalibration(bool on) {
    if (std::exchange(FRetainCalibration, on) != on) OnChange();
}

QCoro::Task<> TCalibrator::CheckCalibrationModule() {
    return FProcedures.ECal.CheckConnection();
}

// ---- Ports

TPortPair TCalibrator::SelectedPortPath() const noexcept {
    if (FModule.Instrument.Device.Facts().Ports < 4) return {1, 0};
    return {2 + (FPortSelection & 1), FPortSelection >> 1};
}

TPortPair TCalibrator::SelectedPortPair(TStdSlot slot) const noexcept {
    const TPortPair path = SelectedPortPath();
    const bool transmission = slot == TStdSlot::Thru || slot == TStdSlot::Isolation;
    return transmission ? path : TPortPair{path.Source, path.Source};
}

void TCalibrator::SetPortSelection(int path) {
    const int limited = std::clamp(path, 0, 3);
    if (std::exchange(FPortSelection, limited) != limited) OnChange();
}

void TCalibrator::SetPortPathFromPorts(int receiver, int source) noexcept {
    if (FModule.Instrument.Device.Facts().Ports < 4 || source < 0 || source > 1) return;
    FPortSelection = 2 * source + (receiver == 3);
}

void TCalibrator::SetPowerCalPort(int port) {
    const int limited = std::clamp(port, 0, 1);
    if (std::exchange(FPowerCalPort, limited) != limited) OnChange();
}
