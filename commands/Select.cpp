#include "commands/Select.h"

#include "foundation/Errors.h"

namespace {

// A number that has arrived from outside, as an index below `count`.
int IndexBelow(int count, int n, int error, const char16_t* text) {
    if (n < 1 || n > count) throw TAbortError(error, QString::fromUtf16(text));
    return n - 1;
}

TMarker& Existing(TMarker* marker) {
    if (!marker) throw TAbortError(204, QStringLiteral("Marker not active"));
    return *marker;
}

}  // namespace

TRangeView& Channel(const TChannels& channels, int n) {
    return *channels.ChannelView(IndexBelow(channels.ChannelCount(), n, 201, u"Channel index out of range"));
}

TMeasurement& Trace(const TRangeView& view, int n) {
    const TMeasureList& traces = view.TraceList();
    return *traces.GetItem(IndexBelow(traces.Count(), n, 202, u"Trace index out of range"));
}

TMeasurement& ActiveTrace(const TRangeView& view) {
    return view.TraceList().Active();
}

int MarkerNumber(int n) {
    return IndexBelow(ReferenceMarkerNumber + 1, n, 203, u"Marker index out of range");
}

TMarker& Marker(const TMeasurement& trace, int number) {
    return Existing(trace.Markers().FindMarker(number));
}

TMarker& ActiveMarker(const TMeasurement& trace) {
    return Existing(trace.Markers().GetActiveMarker());
}

int Port(int n, int count) {
    return IndexBelow(count, n, 114, u"Header suffix out of range");
}

int OffsetPort(int n) {
    return IndexBelow(2, n, 221, u"Invalid port index");
}

TCalStd& Standard(const TCalKitsModule& kits, int n) {
    const int index = IndexBelow(KitStandardCount, n, 114, u"Header suffix out of range");
    return *kits.Kits.ActiveKit().Standard(static_cast<TKitStandard>(index));
}

int KitSlot(const TCalKitsModule& kits, int n) {
    return IndexBelow(kits.Kits.Count(), n, 114, u"Header suffix out of range");
}
