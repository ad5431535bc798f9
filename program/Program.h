#pragma once

#include "program/Cables.h"
#include "program/ChannelStore.h"
#include "program/FileKinds.h"
#include "program/PrintOptions.h"
#include "program/ProgramRun.h"
#include "program/ProgramWindow.h"
#include "program/StateFiles.h"
#include "program/ViewProperties.h"
#include "traces/MeasureList.h"

class TCalKitsModule;
class TChannels;
class TRemoteServer;
class TSettings;
struct TInstrument;
struct TProcedures;
struct TScannerModule;

// What there is one of in the running program beside its channels, and the way from there to everything below.
// Commands, soft keys and remote clients work on it; it needs no window. Made after the procedures, gone before them.
struct TProgram {
    TProgram(TSettings& settings, TProcedures& procedures);
    ~TProgram();
    TProgram(const TProgram&) = delete;
    TProgram& operator=(const TProgram&) = delete;

    TSettings& Settings;
    TInstrument& Instrument;
    TCalKitsModule& CalKitsModule;
    TScannerModule& ScannerModule;
    TChannels& Channels;
    TProcedures& Procedures;

    // The main window and the SCPI server, which enter themselves here and leave when they go. The window is never
    // null.
    TProgramWindow* Window;
    TRemoteServer* RemoteServer = nullptr;

    TViewProperties ViewProperties;
    TFileKinds FileKinds;
    TCables Cables;
    TTouchstoneOptions TouchstoneOptions;  // of all files that the user saves
    bool LoadSnpFrequency = false;         // a channel that is given a network also takes over its frequencies
    TPrintOptions PrintOptions;
    TChannelStore ChannelStore;
    TStateFiles StateFiles;
    TProgramRun ProgramRun;
};
