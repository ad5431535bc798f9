#pragma once

#include "display/ViewProperties.h"
#include "traces/MeasureList.h"
#include "ui/Cables.h"
#include "ui/ChannelStore.h"
#include "ui/FileKinds.h"
#include "ui/InstrumentStatus.h"
#include "ui/MainFrm.h"
#include "ui/ProgramRun.h"
#include "ui/ScreenImages.h"
#include "ui/StateFiles.h"
#include "ui/keys/KeyRefresh.h"

class TCalKitsModule;
class TChannels;
class TLangModule;
class TRemoteServer;
struct TInstrument;
struct TProcedures;
struct TScannerModule;

// What there is one of in the user interface, and the way from there to everything below. Forms, menus and remote
// commands are made with it. Made after the channels, gone before them.
struct TMainModule {
    TMainModule(TLangModule& langModule, TProcedures& procedures);
    ~TMainModule();
    TMainModule(const TMainModule&) = delete;
    TMainModule& operator=(const TMainModule&) = delete;

    TLangModule& LangModule;
    TInstrument& Instrument;
    TCalKitsModule& CalKitsModule;
    TScannerModule& ScannerModule;
    TChannels& Channels;
    TProcedures& Procedures;

    // The SCPI server, which enters itself here and leaves when it goes.
    TRemoteServer* RemoteServer = nullptr;

    TViewProperties ViewProperties;
    TFileKinds FileKinds;
    TCables Cables;
    TTouchstoneOptions TouchstoneOptions;  // of all files that the user saves
    TChannelStore ChannelStore;
    TStateFiles StateFiles;
    TInstrumentStatus InstrumentStatus;
    TKeyRefresh KeyRefresh;
    TProgramRun ProgramRun;
    TScreenImages ScreenImages;
    TMainFrm MainFrm;

private:
    TProcedureHost* const FFormerHost;
};
