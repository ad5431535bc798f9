#pragma once

#include <QRect>
#include <vector>

class TMeasurement;

// One graph of a channel: which traces it draws, and where. The traces belong to the channel's list.
struct TSubView {
    std::vector<TMeasurement*> Traces;
    int ActiveIndex = 0;

    // Written by the layout of the chart.
    QRect GraphRect, PlotRect, StimulusAxisRect, ValueAxisRect;

    int TraceCount() const noexcept { return static_cast<int>(Traces.size()); }
    TMeasurement* Trace(int i) const noexcept;   // null when there is none
    TMeasurement* ActiveTrace() const noexcept;  // null in an empty graph
    int GetActiveIndex() const noexcept;
    void SelectTrace(int number);
};
