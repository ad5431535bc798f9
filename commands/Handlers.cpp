#include "commands/Handlers.h"

#include <QTimer>

#include "foundation/RemoteErrors.h"
#include "procedures/Procedures.h"
#include "program/Program.h"
#include "sweep/ScannerModule.h"

using namespace std::chrono_literals;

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

static QCoro::Task<> EndWithCaller(TRemoteCall& call, QCoro::Task<> procedure) {
    TProcedures& procedures = call.Program.Procedures;
    const auto endIfLeft = [&] {
        const bool left = call.HasLeft();
        if (left) procedures.Channels.ScannerModule.Wait.Cancel(true);
        return left;
    };
    const TListener onWanted = procedures.OnWanted.Listen([&](bool& ends) { ends = ends || endIfLeft(); });
    QTimer look;
    QObject::connect(&look, &QTimer::timeout, endIfLeft);
    look.start(250ms);
    co_await procedure;
}

void AwaitProcedure(TRemoteCall& call, QCoro::Task<> procedure) {
    call.Await(EndWithCaller(call, std::move(procedure)));
}
