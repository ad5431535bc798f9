#include "commands/Traces.h"

#include "foundation/RemoteErrors.h"
#include "traces/Channels.h"
#include "traces/Measurement.h"

namespace {

void Show(TMeasurement& trace, bool data, bool memory) {
    if (data)
        trace.SetTraceDisplay(memory ? TTraceDisplay::DataMemory : TTraceDisplay::Data);
    else
        trace.SetTraceDisplay(memory ? TTraceDisplay::Memory : TTraceDisplay::None);
}

}  // namespace

void SetTraceCount(TRangeView& view, int n) {
    if (n < 1 || n > MaxTraceCount) throw TAbortError(RemoteErrors::DataOutOfRange);
    TMeasureList& traces = view.TraceList();
    while (traces.Count() > n) traces.DeleteActive();
    while (traces.Count() < n) traces.AddReflection();
}

void SelectTrace(TMeasurement& trace) {
    TRangeView& view = trace.View();
    view.Channels().SetActiveChannel(view.Index());
    view.TraceList().SetActiveIndex(trace.Index());
}

void MemorizeTrace(TMeasurement& trace) {
    trace.Memories().DeleteAll();
    trace.Memories().MemorizeData();
}

void ShowData(TMeasurement& trace, bool on) {
    Show(trace, on, trace.ShowsMemory());
}

void ShowMemory(TMeasurement& trace, bool on) {
    Show(trace, trace.ShowsData(), on);
}

void SetFailSigns(const TChannels& channels, bool on) {
    for (int channel = 0; channel < MaxChannelCount; ++channel) {
        TMeasureList& traces = channels.ChannelView(channel)->TraceList();
        for (int i = 0; i < traces.Count(); ++i) {
            traces.GetItem(i)->SetShowFailSign(on);
            traces.GetItem(i)->SetShowRippleFailSign(on);
        }
    }
}
