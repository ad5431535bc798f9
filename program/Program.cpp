#include "program/Program.h"

#include "foundation/Settings.h"
#include "instrument/Instrument.h"
#include "model/CalKits.h"
#include "procedures/Procedures.h"
#include "sweep/ScannerModule.h"
#include "traces/Channels.h"

TProgram::TProgram(TSettings& settings, TProcedures& procedures)
    : Settings(settings),
      Instrument(procedures.Channels.ScannerModule.Instrument),
      CalKitsModule(procedures.Channels.ScannerModule.CalKitsModule),
      ScannerModule(procedures.Channels.ScannerModule),
      Channels(procedures.Channels),
      Procedures(procedures),
      Window(&NoProgramWindow()),
      ChannelStore(procedures.Calibrator),
      StateFiles(*this),
      ProgramRun(*this) {
    ViewProperties.LoadSettings(settings);
    FileKinds.LoadSettings(settings);
    Procedures.PowerMeter.LoadSettings(settings);
    Channels.ReadoutDigits = &ViewProperties;
}

TProgram::~TProgram() {
    Channels.ReadoutDigits = nullptr;
}
