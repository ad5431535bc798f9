#pragma once

#include <array>

#include "display/ChartLook.h"
#include "foundation/Colors.h"
#include "model/Range.h"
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

inline TSubView& GraphOf(const TMeasurement& trace) {
    return trace.View().SubView(trace.View().SubViewIndexOfTrace(trace));
}

inline bool IsVoltmeter(const TRangeView& view) noexcept {
    return view.Range().Settings().SweepMode == TSweepMode::VVM;
}

// Without a source there is no power to set.
inline bool IsVVMSourceOn(const TRange& range) noexcept {
    const TVVMMeasMode mode = range.Settings().VVMMeasMode;
    return mode == TVVMMeasMode::S11 || mode == TVVMMeasMode::S21;
}

// A stimulus as the chart tells it: nothing where it hides its frequencies.
inline QString StimulusLabel(TChartFlags flags, const TMeasurement& trace, const QString& text) {
    return flags.DisableFrequencyLabel && trace.Axis().Unit == TTraceAxis::TUnit::MHz ? QString() : text;
}
