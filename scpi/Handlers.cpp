#include "scpi/Handlers.h"

#include "commands/Program.h"

TRangeView& ChannelOf(TDeviceFunctions& session) {
    TRangeView& view = Channel(session.Program.Channels, session.Suffix(0));
    session.ChannelIndex = view.Index();
    return view;
}

TMeasurement& ActiveTraceOf(TDeviceFunctions& session) {
    return ActiveTrace(ChannelOf(session));
}

TMeasurement& TraceOf(TDeviceFunctions& session) {
    return Trace(ChannelOf(session), session.Suffix(1));
}
