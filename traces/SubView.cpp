#include "traces/SubView.h"

#include <algorithm>

#include "traces/Measurement.h"

TMeasurement* TSubView::Trace(int i) const noexcept {
    return i >= 0 && i < TraceCount() ? Traces[static_cast<size_t>(i)] : nullptr;
}

int TSubView::GetActiveIndex() const noexcept {
    return ActiveIndex < TraceCount() ? ActiveIndex : 0;
}

TMeasurement* TSubView::ActiveTrace() const noexcept {
    return Trace(GetActiveIndex());
}

void TSubView::SelectTrace(int number) {
    const auto place = std::ranges::find(Traces, number, &TMeasurement::Index);
    if (place != Traces.end()) ActiveIndex = static_cast<int>(place - Traces.begin());
}
