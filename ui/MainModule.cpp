#include "ui/MainModule.h"

#include "instrument/Instrument.h"
#include "model/CalKits.h"
#include "sweep/ScannerModule.h"
#include "traces/Channels.h"

TMainModule::TMainModule(TLangModule& langModule, TChannels& channels)
    : LangModule(langModule),
      Instrument(channels.ScannerModule.Instrument),
      CalKitsModule(channels.ScannerModule.CalKitsModule),
      ScannerModule(channels.ScannerModule),
      Channels(channels),
      StateFiles(*this),
      InstrumentStatus(*this),
      KeyRefresh(*this),
      ProgramRun(*this),
      ScreenImages(*this),
      MainFrm(*this) {
    Channels.ReadoutDigits = &ViewProperties;
    MainFrm.CreateMenus();
}

TMainModule::~TMainModule() {
    Channels.ReadoutDigits = nullptr;
}
