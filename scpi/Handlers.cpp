#include "scpi/Handlers.h"

#include "commands/Program.h"
#include "sweep/ScannerModule.h"
#include "ui/MainModule.h"

TRangeView& ChannelOf(TDeviceFunctions& session) {
    TRangeView& view = Channel(session.Program.Main.Channels, session.Suffix(0));
    session.ChannelIndex = view.Index();
    return view;
}

TMeasurement& ActiveTraceOf(TDeviceFunctions& session) {
    return ActiveTrace(ChannelOf(session));
}

TMeasurement& TraceOf(TDeviceFunctions& session) {
    return Trace(ChannelOf(session), session.Suffix(1));
}

TMeasurement& TraceOfLastChannel(TDeviceFunctions& session) {
    return Trace(Channel(ProgramOf(session).Channels, session.ChannelIndex + 1), session.Suffix(0));
}

TRange& RangeOf(TDeviceFunctions& session) {
    return ChannelOf(session).Range();
}

TRangePort PortOf(TDeviceFunctions& session) {
    TRange& range = RangeOf(session);
    return {range, Port(session.Suffix(1), 4)};
}

TMainModule& ProgramOf(TDeviceFunctions& session) {
    return session.Program.Main;
}

TScanner& ScannerOf(TDeviceFunctions& session) {
    return ProgramOf(session).ScannerModule.Scanner;
}

TCalKitsModule& KitsOf(TDeviceFunctions& session) {
    return ProgramOf(session).CalKitsModule;
}

void Refuse(TDeviceFunctions&) {
    throw TAbortError(200, QStringLiteral("Execution error"));
}
