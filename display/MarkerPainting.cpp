#include <QPainter>
#include <algorithm>
#include <cmath>

#include "controls/ControlLook.h"
#include "controls/LangModule.h"
#include "display/DrawingPlane.h"
#include "display/PlaneModel.h"
#include "foundation/TextConversions.h"
#include "foundation/Units.h"
#include "traces/Measurement.h"
#include "traces/MemoryTrace.h"
#include "traces/RangeView.h"

namespace {

const QString NoReading = QStringLiteral("--");

QString NumberOf(int marker) {
    return marker == ReferenceMarkerNumber ? QStringLiteral("R") : QString::number(marker + 1);
}

QString FlagText(const TMarker& marker) {
    if (marker.Tracking()) {
        switch (marker.MarkerSearch()) {
            case TSearchType::Maximum:
                return Labels().Max;
            case TSearchType::Minimum:
                return Labels().Min;
            case TSearchType::Peak:
            case TSearchType::MaxPeak:
            case TSearchType::PeakLeft:
            case TSearchType::PeakRight:
                return Labels().Pk;
            default:
                break;
        }
    }
    return NumberOf(marker.Number());
}

// The memory whose values the markers show besides those of the trace; null when they show none.
const TMemoryTrace* MarkedMemory(const TMeasurement& trace) {
    if (!trace.ShowsMemory() || !trace.Markers().EnableMemoryValue()) return nullptr;
    const TMemoryTrace* const memory = trace.Memories().GetActive();
    return memory && memory->IsStimulusSuitable() ? memory : nullptr;
}

// Whether the sweep has come to the marker.
bool IsMeasured(const TMeasurement& trace, const TMarker& marker) {
    const int before = trace.FindStimulusIndex(marker.Argument());
    return trace.IsMeasured(before) && trace.IsMeasured(std::min(before + 1, trace.PointCount() - 1));
}

}  // namespace

QString MarkerReading(const TMeasurement& trace, const TMarker& marker) {
    return IsMeasured(trace, marker) ? marker.GetValueText() : NoReading;
}

// A number over a triangle that points down at the trace; below it, pointing up, where there is no room above. Another
// triangle marks the stimulus at the lower edge.
TDrawingPlane::TFlagPlace TDrawingPlane::PaintFlag(TMeasurement& trace, const TMarker& marker, const TFlag& flag) {
    const TSubView& graph = GraphOf(trace);
    const QRect& plot = graph.PlotRect;
    QPoint point;
    bool nearBottom = false;
    if (trace.IsSmithOrPolarFormat()) {
        const TChartSquare square(plot);
        const double unit = square.Radius / trace.GetFullScale();
        const double radius = square.Radius;
        point = square.Centre + QPoint(RoundToInt(Limit(flag.ChartValue.real() * unit, -radius, radius)),
                                       -RoundToInt(Limit(flag.ChartValue.imag() * unit, -radius, radius)));
    } else {
        point = {plot.left() + RoundToInt(plot.width() * marker.RelativeX()),
                 Limit(ValueToPixel(graph, trace, flag.Value), plot.top(), BottomOf(plot))};
        nearBottom = point.y() > BottomOf(plot) - FLineHeight / 2 - 1;
    }
    const QString text = FlagText(marker);
    const int width = TextWidth(text);
    int top = point.y() - 2 * FLineHeight;
    const bool below = top <= plot.top();
    if (below) top = std::max(point.y(), plot.top());
    const QRect place(point.x() - width / 2, top, width, 2 * FLineHeight);

    // Markers at the same point have their numbers above each other; that of a memory gives way to that of its trace.
    const int left = Limit(place.left(), plot.left(), std::max(RightOf(plot) - width, plot.left()));
    QRect label(left, below ? top + FLineHeight : top, width, FLineHeight);
    if (!label.intersects(flag.GivesWayTo)) {
        while (std::ranges::any_of(FFlagLabels, [&](const QRect& other) { return other.intersects(label); }))
            label.translate(0, below ? FLineHeight : -FLineHeight);
        FFlagLabels.push_back(label);
        if (plot.contains(label)) DrawText(label.left(), label.top(), text, flag.Color);
    }
    const int half = FCharWidth / 2 + 1;
    const int tip = below ? top + 1 : BottomOf(place) - 1;
    const int base = top + FLineHeight;
    DrawPolygon(QPolygon({{point.x() - half, base}, {point.x() + half, base}, {point.x(), tip}}), flag.Color,
                IsActive(trace, marker));
    if (flag.Tick && !nearBottom) PaintTick(trace, marker, flag.Color);
    return {place, below};
}

bool TDrawingPlane::IsActive(const TMeasurement& trace, const TMarker& marker) const noexcept {
    return marker.Number() == trace.Markers().GetActiveMarkerIndex() && &trace == &FView.TraceList().Active();
}

void TDrawingPlane::PaintTick(const TMeasurement& trace, const TMarker& marker, TColor color) {
    const QRect& tick = marker.TickRect;
    DrawPolygon(QPolygon({{tick.left(), BottomOf(tick)},
                          {tick.left() + tick.width() / 2, tick.top()},
                          {RightOf(tick), BottomOf(tick)}}),
                color, IsActive(trace, marker));
}

void TDrawingPlane::LayoutTick(const TMeasurement& trace, TMarker& marker) const {
    const QRect& plot = GraphOf(trace).PlotRect;
    const int half = FLineHeight / 2;
    const int x = plot.left() + RoundToInt(plot.width() * marker.RelativeX());
    marker.TickRect = {x - half, BottomOf(plot) - half - 1, 2 * half, half};
}

void TDrawingPlane::PaintMarkerFlag(TMeasurement& trace, TMarker& marker) {
    if (!trace.ShowsData()) return;
    LayoutTick(trace, marker);
    const TColor color = ColorOf(FLook.Marker, trace);
    if (IsMeasured(trace, marker)) {
        const TFlagPlace place = PaintFlag(trace, marker, {marker.Value(), marker.ChartValue(), color, true, {}});
        marker.FlagRect = place.Rect;
        marker.LabelBelow = place.Below;
    } else {
        PaintTick(trace, marker, color);
    }
    if (!marker.SearchRangeOn()) return;
    const TSubView& graph = GraphOf(trace);
    for (const double edge : {marker.SearchStart(), marker.SearchStop()})
        DrawUprightLine(StimulusToPixel(graph, trace, edge), graph.PlotRect, ColorOf(FLook.MarkerAux, trace),
                        Qt::DotLine);
}

void TDrawingPlane::PaintMemoryMarkerFlag(TMeasurement& trace, TMarker& marker) {
    if (!MarkedMemory(trace)) return;
    LayoutTick(trace, marker);
    const TFlagPlace place = PaintFlag(trace, marker,
                                       {marker.MemoryValue(), marker.MemoryChartValue(),
                                        ColorOf(FLook.MarkerAux, trace), !trace.ShowsData(), marker.FlagRect});
    marker.MemoryFlagRect = place.Rect;
    marker.MemoryLabelBelow = place.Below;
}

// ---- The table

// The lines of a table: texts at their columns, counted in characters.
struct TDrawingPlane::TTableLine {
    struct TText {
        int Column;
        QString Text;
        TColor Color;
        bool Inverted = false;
        TMarker* Marker = nullptr;  // whose stimulus it is
    };
    int GapAbove = 0;
    std::vector<TText> Texts;
};

std::vector<TDrawingPlane::TTableLine> TDrawingPlane::MarkerLines(TMeasurement& trace, bool numbers,
                                                                  bool stimuli) const {
    TMarkerList& markers = trace.Markers();
    const bool showsData = trace.ShowsData();
    const bool memory = MarkedMemory(trace) != nullptr;
    const TColor color = showsData ? ColorOf(FLook.Marker, trace) : ColorOf(FLook.MarkerAux, trace);

    const int numberWidth = numbers ? (markers.EnableReference() ? 4 : 3) : 0;
    std::vector<TTableLine> lines;
    int widest = 0;  // of the stimuli: the values stand in a column
    ForEachMarker(markers, [&](TMarker& marker) {
        TTableLine line;
        if (numbers) {
            const bool reference = marker.Number() == ReferenceMarkerNumber;
            const QString number =
                (markers.EnableReference() && !reference ? QStringLiteral("^") : QString()) + NumberOf(marker.Number());
            line.Texts.push_back({0, number, color, IsActive(trace, marker)});
        }
        if (stimuli) {
            const QString stimulus = StimulusLabel(trace, marker.GetArgumentText());
            line.Texts.push_back({numberWidth, stimulus, color, false, &marker});
            widest = std::max(widest, static_cast<int>(stimulus.size()) + 1);
        }
        lines.push_back(std::move(line));
    });
    size_t i = 0;
    ForEachMarker(markers, [&](TMarker& marker) {
        int column = numberWidth + widest;
        const auto add = [&](const QString& text, TColor textColor) {
            lines[i].Texts.push_back({column, text, textColor});
            column += static_cast<int>(text.size()) + 1;
        };
        if (showsData) add(MarkerReading(trace, marker), color);
        if (memory) add(marker.GetMemoryValueText(), ColorOf(FLook.MarkerAux, trace));
        ++i;
    });
    return lines;
}

// Statistics, flatness, bandwidth and filter figures: a name and a value on each line.
std::vector<TDrawingPlane::TTableLine> TDrawingPlane::AnalysisLines(TMeasurement& trace) {
    std::vector<TTableLine> lines;
    if (!trace.ShowsData()) return lines;
    const TMarkerList& markers = trace.Markers();
    const TColor color = ColorOf(FLook.Marker, trace);
    bool firstOfBlock = false;
    // In a first sweep they would count points that wait for their reading.
    const bool measured = trace.IsMeasured(0) && trace.IsMeasured(trace.PointCount() - 1);
    const auto add = [&](const QString& name, const QString& value, bool result = true) {
        const QString text = measured || !result ? value : NoReading;
        lines.push_back({firstOfBlock ? 4 : 0, {{0, name.leftJustified(6) + u' ' + text, color}}});
        firstOfBlock = false;
    };
    const auto stimulus = [&](double x) { return StimulusLabel(trace, trace.StimulusToText(FLook.ArgumentDigits, x)); };
    const auto response = [&](double y) { return FormatValueWithUnit(FLook.ValueDigits, trace.GetResponseUnit(), y); };
    const auto port = [&](double x) { return trace.GetPortFrequency(x); };
    const auto stimulusOf = [&](int marker) { return markers.FindMarker(marker)->Argument(); };
    const auto addRange = [&](int from, int to) {
        add(NumberOf(from) + u'-' + NumberOf(to), stimulus(std::abs(port(stimulusOf(to)) - port(stimulusOf(from)))),
            false);
    };

    if (markers.Statistics()) {
        firstOfBlock = true;
        if (markers.StatRange() && markers.IsStatRangeValid()) addRange(markers.StatStart(), markers.StatStop());
        add(Labels().Mean, response(markers.StatMean()));
        add(Labels().SDev, response(markers.StatDeviation()));
        add(Labels().PP, response(markers.StatPeakToPeak()));
    }
    if (markers.Flatness() && markers.IsFlatnessRangeValid()) {
        firstOfBlock = true;
        addRange(markers.FlatnessStart(), markers.FlatnessStop());
        add(Labels().Gain, response(markers.FlatnessGain()));
        add(Labels().Slope, response(markers.FlatnessSlope()));
        add(u'+' + Labels().Dev, response(markers.FlatnessPlus()));
        add(u'-' + Labels().Dev, response(markers.FlatnessMinus()));
    }
    if (markers.BandwidthSearch()) {
        firstOfBlock = true;
        const TBandwidthResult band = trace.MarkerBandwidthSearch();
        const double middle = (band.Low + band.High) / 2;
        const double width = band.Found ? port(band.High) - port(band.Low) : 0;
        const auto ifFound = [&](double value) { return band.Found ? value : 0; };
        add(Labels().BW, stimulus(width));
        add(Labels().Cent, stimulus(ifFound(port(middle))));
        add(Labels().Low, stimulus(ifFound(port(band.Low))));
        add(Labels().High, stimulus(ifFound(port(band.High))));
        add(QStringLiteral("Q"), FormatValueWithUnit(FLook.ArgumentDigits, {}, width == 0 ? 0 : port(middle) / width));
        add(Labels().Loss, response(ifFound(band.Loss)));
        if (measured && band.Found && !trace.IsSmithOrPolarFormat()) {
            const TSubView& graph = GraphOf(trace);
            const int radius = ToInt(FLook.DataWidth) + 2;
            for (const double x : {band.Low, middle, band.High})
                DrawCircles(
                    {StimulusToPixel(graph, trace, x) - radius,
                     ValueToPixel(graph, trace, trace.GetValueAtStimulus(x)) - radius, 2 * radius + 1, 2 * radius + 1},
                    color);
        }
    }
    if (markers.RFFilterStats() && markers.IsPassbandValid()) {
        firstOfBlock = true;
        const auto edges = [&](int from, int to) { return std::minmax({stimulusOf(from), stimulusOf(to)}); };
        const auto pass = edges(markers.PassbandStart(), markers.PassbandStop());
        const bool stopValid = markers.IsStopbandValid();
        const auto stop = stopValid ? edges(markers.StopbandStart(), markers.StopbandStop()) : pass;
        const TFilterResult result =
            trace.FilterStatistics(pass.first, pass.second, stopValid, stop.first, stop.second);
        addRange(markers.PassbandStart(), markers.PassbandStop());
        add(Labels().Loss, response(result.Loss));
        add(Labels().PP, response(result.PeakToPeak));
        if (stopValid) {
            addRange(markers.StopbandStart(), markers.StopbandStop());
            add(Labels().Rej, response(result.Rejection));
        }
    }
    return lines;
}

void TDrawingPlane::HideMarkerTable(TMeasurement& trace) const {
    trace.Markers().AnnotationRect = {};
    ForEachMarker(trace.Markers(), [](TMarker& marker) { marker.ReadoutRect = {}; });
}

// The traces before this one in its graph that have a table: aligned tables stand beside or below each other.
std::vector<TMeasurement*> TDrawingPlane::TablesBefore(const TMeasurement& trace) const {
    std::vector<TMeasurement*> tables;
    for (TMeasurement* const other : GraphOf(trace).Traces) {
        if (other == &trace) break;
        if (!other->Markers().AnnotationRect.isEmpty()) tables.push_back(other);
    }
    return tables;
}

// Its own place in percent of the free room, or beside or below the table of the trace before it. Where another table
// stands already it moves aside. Without room the active trace has its table in place of others.
std::optional<QPoint> TDrawingPlane::MarkerTablePlace(const TMeasurement& trace, QSize size) const {
    const TSubView& graph = GraphOf(trace);
    const QRect& plot = graph.PlotRect;
    const TMarkerList& markers = trace.Markers();
    const TMarkerAlign align = FView.Settings().MarkerAlign;
    const std::vector<TMeasurement*> before = TablesBefore(trace);
    if (!before.empty() && align != TMarkerAlign::None) {
        const QRect& first = before.front()->Markers().AnnotationRect;
        const QRect& last = before.back()->Markers().AnnotationRect;
        const QPoint place = align == TMarkerAlign::Horizontal ? QPoint(RightOf(last) + 2 * FCharWidth, first.top())
                                                               : QPoint(first.left(), BottomOf(last));
        if (plot.contains(QRect(place, QSize(size.width(), FLineHeight)))) return place;
        return {};
    }
    const auto inside = [&](QPoint place) {
        return QPoint(std::max(std::min(place.x(), RightOf(plot) - size.width()), plot.left()),
                      std::max(std::min(place.y(), BottomOf(plot) - size.height()), plot.top() + 1));
    };
    if (FPressed && FForScreen) return inside(markers.AnnotationRect.topLeft());  // while it is dragged
    QPoint wanted = inside({plot.left() + ToInt(markers.XPosition() * 0.01 * (plot.width() - size.width())),
                            plot.top() + ToInt(markers.YPosition() * 0.01 * (plot.height() - size.height()))});
    // On a round chart a table that nobody has moved stands in the corner, where there is nothing to hide.
    if (trace.IsSmithOrPolarFormat() && markers.XPosition() == 50 && markers.YPosition() == 0)
        wanted = inside(plot.topLeft());
    const auto isFree = [&](QPoint place) {
        if (!plot.contains(QRect(place, size))) return false;
        return std::ranges::none_of(before, [&](const TMeasurement* other) {
            return other->Markers().AnnotationRect.intersects(QRect(place, size));
        });
    };
    if (isFree(wanted)) return wanted;
    const int gap = FLineHeight / 4;
    for (const TMeasurement* const neighbour : before) {
        const QRect& other = neighbour->Markers().AnnotationRect;
        for (const QPoint place :
             {QPoint(wanted.x(), BottomOf(other) + gap), QPoint(other.left() - size.width() - gap, wanted.y()),
              QPoint(RightOf(other) + gap, wanted.y()), QPoint(wanted.x(), other.top() - size.height() - gap)})
            if (isFree(place)) return place;
    }
    if (&trace != graph.ActiveTrace()) return {};
    for (TMeasurement* const other : before)
        if (other->Markers().AnnotationRect.intersects(QRect(wanted, size))) HideMarkerTable(*other);
    return wanted;
}

void TDrawingPlane::PaintMarkerTable(TMeasurement& trace) {
    QRect& place = trace.Markers().AnnotationRect;
    if (trace.Settings().TraceDisplay == TTraceDisplay::None || (FCanvas && place.isEmpty())) return;
    if (FCanvas) {
        // Traces and grid show through, but the texts can be read.
        QColor ground = ToQColor(FLook.Background);
        ground.setAlpha(150);
        FCanvas->fillRect(place, ground);
    }
    const QRect& plot = GraphOf(trace).PlotRect;
    const int margin = FCharWidth / 2;
    const auto widthOf = [&](const std::vector<TTableLine>& lines) {
        int width = 0;
        for (const TTableLine& line : lines)
            for (const TTableLine::TText& text : line.Texts)
                width = std::max(width, text.Column * FCharWidth + TextWidth(text.Text) + 2 * margin);
        return width;
    };

    const bool coupledRow = FView.Settings().MarkerAlign == TMarkerAlign::Horizontal &&
                            FView.TraceList().MarkerCouple() && !TablesBefore(trace).empty();
    std::vector<TTableLine> lines = MarkerLines(trace, !coupledRow, !coupledRow);
    // In a narrow graph the values are worth more than the stimuli.
    if (!coupledRow && widthOf(lines) > plot.width()) lines = MarkerLines(trace, true, false);
    std::ranges::move(AnalysisLines(trace), std::back_inserter(lines));
    const int width = widthOf(lines);
    const auto height = [&] {
        int sum = 0;
        for (const TTableLine& line : lines) sum += line.GapAbove + FLineHeight;
        return sum;
    };
    while (!lines.empty() && height() > plot.height()) lines.pop_back();
    if (!FCanvas) {
        const std::optional<QPoint> corner =
            lines.empty() || width > plot.width() ? std::nullopt : MarkerTablePlace(trace, {width, height()});
        place = corner ? QRect(*corner, QSize(width, std::min(height(), BottomOf(plot) - corner->y()))) : QRect();
    }
    while (!lines.empty() && height() > place.height()) lines.pop_back();
    int y = place.top();
    for (const TTableLine& line : lines) {
        y += line.GapAbove;
        for (const TTableLine::TText& text : line.Texts) {
            const int x = place.left() + margin + text.Column * FCharWidth;
            if (text.Inverted)
                DrawInvertedText(x, y, text.Text, text.Color);
            else if (text.Marker)
                text.Marker->ReadoutRect = DrawHoverText(x, y, text.Text, text.Color, text.Marker->Hover);
            else
                DrawText(x, y, text.Text, text.Color);
        }
        y += FLineHeight;
    }
}
