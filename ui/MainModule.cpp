#include "ui/MainModule.h"

#include <utility>

#include "calibration/procedures/Procedures.h"
#include "instrument/Instrument.h"
#include "model/CalKits.h"
#include "sweep/ScannerModule.h"
#include "traces/Channels.h"

TMainModule::TMainModule(TLangModule& langModule, TProcedures& procedures)
    : LangModule(langModule),
      Instrument(procedures.Channels.ScannerModule.Instrument),
      CalKitsModule(procedures.Channels.ScannerModule.CalKitsModule),
      ScannerModule(procedures.Channels.ScannerModule),
      Channels(procedures.Channels),
      Procedures(procedures),
      StateFiles(*this),
      InstrumentStatus(*this),
      KeyRefresh(*this),
      ProgramRun(*this),
      ScreenImages(*this),
      MainFrm(*this),
      FFormerHost(std::exchange(procedures.Host, &MainFrm)) {
    Channels.ReadoutDigits = &ViewProperties;
    MainFrm.CreateMenus();
}

TMainModule::~TMainModule() {
    Procedures.Host = FFormerHost;
    Channels.ReadoutDigits = nullptr;
}
