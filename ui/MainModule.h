#pragma once

#include "foundation/StartOptions.h"
#include "program/Program.h"
#include "ui/InstrumentStatus.h"
#include "ui/MainFrm.h"
#include "ui/Plugins.h"
#include "ui/ScreenImages.h"
#include "ui/keys/KeyRefresh.h"

class TLangModule;

// What there is one of in the user interface, and the way from there to everything below. Forms and menus are made with
// it. Made after the program, gone before it.
struct TMainModule {
    TMainModule(TLangModule& langModule, TProgram& program, TServiceBuild serviceMenu = ServiceBuild);
    ~TMainModule();
    TMainModule(const TMainModule&) = delete;
    TMainModule& operator=(const TMainModule&) = delete;

    const TServiceBuild ServiceMenu;
    TLangModule& LangModule;
    TProgram& Program;
    // What is wanted most of it.
    TInstrument& Instrument;
    TScannerModule& ScannerModule;
    TChannels& Channels;
    TViewProperties& ViewProperties;

    TPlugins Plugins;
    TCsvOptions CsvOptions;  // of the files that people save by hand
    TScreenImages ScreenImages;
    TMainFrm MainFrm;
    TKeyRefresh KeyRefresh;
    TInstrumentStatus InstrumentStatus;
};
