#pragma once

#include <array>

#include "foundation/Colors.h"
#include "traces/MarkerList.h"
#include "traces/MeasureList.h"
#include "traces/Measurement.h"
#include "traces/RangeView.h"

// Walks over what a chart shows.

template <class F>
void ForEachTrace(const TRangeView& view, F&& work) {
    for (int i = 0; i < view.TraceList().Count(); ++i) work(*view.TraceList().GetItem(i));
}

// The reference marker comes last, when it is on.
template <class F>
void ForEachMarker(const TMarkerList& markers, F&& work) {
    for (int i = 0; i < markers.GetCount(); ++i) work(*markers.FindMarker(i));
    if (markers.EnableReference()) work(*markers.GetReferenceMarker());
}

// Of the colours of a look, that of a trace.
inline TColor ColorOf(const std::array<TColor, 8>& colors, const TMeasurement& trace) noexcept {
    return colors[static_cast<size_t>(trace.Index() & 7)];
}

// Drags and editors keep the numbers of traces and markers and look them up at every use: a remote client may have
// deleted them. Null then.
inline TMarker* FindMarker(const TRangeView& view, uint64_t traceId, uint64_t markerId) {
    const TMeasurement* const trace = view.TraceList().FindTrace(traceId);
    TMarker* found = nullptr;
    if (trace)
        ForEachMarker(trace->Markers(), [&](TMarker& marker) {
            if (marker.Id() == markerId) found = &marker;
        });
    return found;
}

// What a marker reads on its trace; no number before a sweep has come there.
QString MarkerReading(const TMeasurement& trace, const TMarker& marker);
