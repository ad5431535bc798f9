#include <algorithm>
#include <iterator>

#include "display/AxisLabels.h"
#include "display/DrawingPlane.h"
#include "display/PlaneModel.h"
#include "foundation/TextConversions.h"
#include "model/Range.h"
#include "traces/Measurement.h"
#include "traces/RangeView.h"

// Texts never overlap, whatever the size of the window and of the font: what has no room is left out, the least
// important first.

namespace {

struct TGraphTable {
    int Rows, Columns;
    bool WideTop;  // the first row is one graph
};

TGraphTable GraphTable(int traceLayout) noexcept {
    constexpr TGraphTable Tables[] = {{1, 1, false}, {2, 1, false}, {1, 2, false}, {2, 2, true}, {3, 1, false},
                                      {2, 2, false}, {4, 1, false}, {3, 2, false}, {4, 2, false}};
    return traceLayout >= 0 && traceLayout < static_cast<int>(std::size(Tables)) ? Tables[traceLayout] : Tables[0];
}

std::vector<QRect> SplitArea(const QRect& area, const TGraphTable& table) {
    std::vector<QRect> graphs;
    const auto cut = [](int from, int size, int parts, int k) {
        return from + (k == parts ? size : k * (size / parts));
    };
    for (int row = 0; row < table.Rows; ++row) {
        const int columns = row == 0 && table.WideTop ? 1 : table.Columns;
        for (int column = 0; column < columns; ++column)
            graphs.push_back(FromEdges(cut(area.left(), area.width(), columns, column),
                                       cut(area.top(), area.height(), table.Rows, row),
                                       cut(area.left(), area.width(), columns, column + 1),
                                       cut(area.top(), area.height(), table.Rows, row + 1)));
    }
    return graphs;
}

}  // namespace

void TDrawingPlane::Layout(int width, int height) {
    FSize = {width, height};
    LayoutZones();

    FTitleLines = 0;
    if (FView.Settings().ShowCaption && height >= 8 * FLineHeight) {
        const int room = std::max(1, (height - FLineHeight) / (4 * FLineHeight));
        FTitleLines = IsVoltmeter() ? 1 : std::min(FView.TitleLineCount(), room);
    }
    PaintTitle();
    const int top = FTitleLines == 0 ? 0 : 2 + FTitleLines * FLineHeight;
    FChartArea = FromEdges(0, top, width, std::max(top, height - FLineHeight - 1));

    if (IsVoltmeter()) {
        PaintVoltmeterStrip();
        PaintVoltmeterCaptions();
    } else {
        PaintStatusStrip();
        LayoutGraphs();
    }
    ClearEmptyHover();
}

void TDrawingPlane::LayoutZones() {
    for (TClickZone& zone : FZones) zone.Rect = {};
    for (int i = 0; i < static_cast<int>(FGrids.size()); ++i) {
        TSubView& graph = FView.SubView(i);
        graph.GraphRect = graph.PlotRect = graph.StimulusAxisRect = graph.ValueAxisRect = {};
        FGrids[static_cast<size_t>(i)] = {};
    }
    ForEachTrace(FView, [&](TMeasurement& trace) {
        for (TClickZone* const zone : trace.TitleZones()) zone->Rect = {};
        trace.RefPositionHandle = {};
        trace.GateStartHandle = trace.GateStopHandle = trace.GateCenterHandle = {};
        // A table that is being dragged keeps its place.
        if (!FPressed) trace.Markers().AnnotationRect = {};
        ForEachMarker(trace.Markers(), [](TMarker& marker) {
            marker.FlagRect = marker.MemoryFlagRect = marker.TickRect = marker.ReadoutRect = {};
        });
    });
}

void TDrawingPlane::ClearEmptyHover() {
    const auto clear = [](TClickZone& zone) { zone.Hover = zone.Hover && !zone.Rect.isEmpty(); };
    for (TClickZone& zone : FZones) clear(zone);
    ForEachTrace(FView, [&](TMeasurement& trace) {
        for (TClickZone* const zone : trace.TitleZones()) clear(*zone);
        ForEachMarker(trace.Markers(),
                      [](TMarker& marker) { marker.Hover = marker.Hover && !marker.ReadoutRect.isEmpty(); });
    });
}

void TDrawingPlane::LayoutGraphs() {
    const TChannelSettings& settings = FView.Settings();
    if (settings.SubViewMaximized) {
        GraphOf(FView.TraceList().Active()).GraphRect = FChartArea;
    } else {
        const std::vector<QRect> places = SplitArea(FChartArea, GraphTable(settings.TraceLayout));
        for (size_t i = 0; i < places.size(); ++i) FView.SubView(static_cast<int>(i)).GraphRect = places[i];
    }

    // One width for the value labels of all graphs keeps the plots aligned, and still while values change.
    bool narrow = true;
    for (int i = 0; i < FView.GraphCount(); ++i) {
        const TMeasurement* const trace = FView.SubView(i).ActiveTrace();
        if (!trace || trace->IsSmithOrPolarFormat()) continue;
        const QStringList labels = ValueLabels(trace->GetTopValue(), trace->GetScaleDiv(), settings.Divisions);
        narrow = narrow && std::ranges::all_of(labels, [](const QString& label) { return label.size() <= 4; });
    }
    const int labelWidth = (narrow ? 4 : 7) * FCharWidth + 4;
    for (int i = 0; i < static_cast<int>(FGrids.size()); ++i)
        if (!FView.SubView(i).GraphRect.isEmpty()) LayoutGraph(i, labelWidth);
}

// Lines for traces above the plot: with fewer lines than traces the active one of the graph has one, then the others in
// their order.
std::vector<TMeasurement*> TDrawingPlane::TitledTraces(const TSubView& graph) const {
    const int height = graph.GraphRect.height() - 4;
    if (height < 3 * FLineHeight || graph.GraphRect.width() - 4 < 8 * FCharWidth) return {};
    const size_t lines = static_cast<size_t>(std::max(1, (height - 6 * FLineHeight) / FLineHeight));
    std::vector<TMeasurement*> traces = graph.Traces;
    while (traces.size() > lines) traces.erase(traces.end() - (traces.back() == graph.ActiveTrace() ? 2 : 1));
    return traces;
}

void TDrawingPlane::LayoutGraph(int index, int labelWidth) {
    TSubView& graph = FView.SubView(index);
    TGraphGrid& grid = FGrids[static_cast<size_t>(index)];
    if (FView.GraphCount() > 1 && !FView.Settings().SubViewMaximized) {
        grid.Frame = graph.GraphRect;
        grid.FrameColor = index == FView.Settings().ActiveSubView ? FLook.Font : FLook.Grid;
    }
    const TMeasurement* const active = graph.ActiveTrace();
    const QRect inner = graph.GraphRect.adjusted(2, 2, -2, -2);
    if (!active || inner.width() < 8 || inner.height() < 8) return;

    const int lines = static_cast<int>(TitledTraces(graph).size());
    PaintTraceTitles(graph);
    const int top = inner.top() + lines * FLineHeight + (lines > 0 ? 2 : 0);
    const int room = BottomOf(inner) - top;
    const bool rectangular = !active->IsSmithOrPolarFormat();
    const bool axisShown = rectangular && room - FLineHeight - 2 >= 3 * FLineHeight &&
                           !StimulusLabel(*active, QStringLiteral("1")).isEmpty();
    const bool valuesShown =
        rectangular && room >= 3 * FLineHeight && inner.width() - labelWidth - FCharWidth >= 20 * FCharWidth;

    const QRect plot =
        FromEdges(inner.left() + (valuesShown ? labelWidth : 1), top, RightOf(inner) - (valuesShown ? FCharWidth : 2),
                  BottomOf(inner) - (axisShown ? FLineHeight + 2 : 1));
    if (plot.width() < 1 || plot.height() < 1) return;
    graph.PlotRect = plot;
    if (axisShown) graph.StimulusAxisRect = {plot.left(), BottomOf(plot) + 2, plot.width(), FLineHeight};
    if (rectangular)
        graph.ValueAxisRect = FromEdges(plot.left() - (valuesShown ? labelWidth : 0), plot.top(),
                                        plot.left() + 3 * FCharWidth, BottomOf(plot));
    LayoutGrid(graph, grid);
    LayoutHandles(graph);
    PaintMarkers(graph);
}

int TDrawingPlane::GraphAt(int x, int y) const {
    if (!FView.Settings().SubViewMaximized)
        for (int i = 0; i < FView.GraphCount(); ++i)
            if (FView.SubView(i).GraphRect.contains(x, y)) return i;
    return FView.Settings().ActiveSubView;
}

TSubView& TDrawingPlane::GraphOf(const TMeasurement& trace) const {
    return FView.SubView(FView.SubViewIndexOfTrace(trace));
}

void TDrawingPlane::SelectSubViewAt(int x, int y) {
    if (!IsVoltmeter() && !FView.Settings().SubViewMaximized) FView.SelectSubView(GraphAt(x, y));
}
