#include "traces/SubView.h"

#include <algorithm>

#include "traces/Measurement.h"

namespace {

bool IsShown(const TMeasurement* trace) noexcept {
    return trace->Settings().TraceDisplay != TTraceDisplay::None;
}

}  // namespace

TMeasurement* TSubView::Trace(int i) const noexcept {
    return i >= 0 && i < TraceCount() ? Traces[static_cast<size_t>(i)] : nullptr;
}

int TSubView::GetActiveIndex() const noexcept {
    return ActiveIndex < TraceCount() ? ActiveIndex : 0;
}

TMeasurement* TSubView::ActiveTrace() const noexcept {
    return Trace(GetActiveIndex());
}

TMeasurement* TSubView::ShownTrace(int n) const noexcept {
    for (TMeasurement* const trace : Traces)
        if (IsShown(trace) && n-- == 0) return trace;
    return Trace(0);
}

int TSubView::ShownPosition(const TMeasurement& trace) const noexcept {
    const auto place = IsShown(&trace) ? std::ranges::find(Traces, &trace) : Traces.end();
    return static_cast<int>(std::count_if(Traces.begin(), place, IsShown));
}

void TSubView::SelectTrace(int number) {
    const auto place = std::ranges::find(Traces, number, &TMeasurement::Index);
    if (place != Traces.end()) ActiveIndex = static_cast<int>(place - Traces.begin());
}
