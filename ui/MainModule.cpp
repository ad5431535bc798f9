#include "ui/MainModule.h"

#include "procedures/Procedures.h"

TMainModule::TMainModule(TLangModule& langModule, TProgram& program, TServiceBuild serviceMenu)
    : ServiceMenu(serviceMenu),
      LangModule(langModule),
      Program(program),
      Instrument(program.Instrument),
      ScannerModule(program.ScannerModule),
      Channels(program.Channels),
      ViewProperties(program.ViewProperties),
      ScreenImages(*this),
      MainFrm(*this),
      KeyRefresh(*this),
      InstrumentStatus(*this) {
    MainFrm.CreateMenus();
    Program.Window = &MainFrm;
    Program.Procedures.Host = &MainFrm;
}

TMainModule::~TMainModule() {
    Program.Window = &NoProgramWindow();
    Program.Procedures.Host = &NoProgramWindow();
}
