#include "commands/Handlers.h"

#include "foundation/RemoteErrors.h"
#include "program/Program.h"
#include "sweep/ScannerModule.h"

TRangeView& ChannelOf(TRemoteCall& call) {
    TRangeView& view = Channel(call.Program.Channels, call.Suffix(0));
    call.ChannelIndex = view.Index();
    return view;
}

TMeasurement& ActiveTraceOf(TRemoteCall& call) {
    return ActiveTrace(ChannelOf(call));
}

TMeasurement& TraceOf(TRemoteCall& call) {
    return Trace(ChannelOf(call), call.Suffix(1));
}

TMeasurement& TraceOfLastChannel(TRemoteCall& call) {
    return Trace(Channel(ProgramOf(call).Channels, call.ChannelIndex + 1), call.Suffix(0));
}

TRange& RangeOf(TRemoteCall& call) {
    return ChannelOf(call).Range();
}

TRangePort PortOf(TRemoteCall& call) {
    TRange& range = RangeOf(call);
    return {range, Port(call.Suffix(1), 4)};
}

TProgram& ProgramOf(TRemoteCall& call) {
    return call.Program;
}

TScanner& ScannerOf(TRemoteCall& call) {
    return ProgramOf(call).ScannerModule.Scanner;
}

TCalKitsModule& KitsOf(TRemoteCall& call) {
    return ProgramOf(call).CalKitsModule;
}

void Refuse(TRemoteCall&) {
    throw TAbortError(RemoteErrors::Execution);
}
