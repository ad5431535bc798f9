#include <QPainter>
#include <algorithm>
#include <cmath>

#include "controls/ControlLook.h"
#include "controls/LangModule.h"
#include "display/DrawingPlane.h"
#include "foundation/TextConversions.h"
#include "foundation/Units.h"
#include "traces/Measurement.h"
#include "traces/RangeView.h"

namespace {

// What a marker at this place of the chart would read.
QString ReadoutText(const TMeasurement& trace, int digits, TComplex chartValue) {
    const TComplex pair = trace.FormatPointPair(chartValue);
    switch (trace.Settings().TraceFormat) {
        case TTraceFormat::SMIT:
            return FormatComplexWithUnit(digits, Labels().Ohm, pair.real(), pair.imag());
        case TTraceFormat::SADM:
            return FormatComplexWithUnit(digits, u'm' + Labels().S, pair.real() * 1e3, pair.imag() * 1e3);
        case TTraceFormat::SCOM:
        case TTraceFormat::POL:
            return FormatComplexWithUnit(digits, {}, pair.real(), pair.imag());
        case TTraceFormat::SLOG:
        case TTraceFormat::PLOG:
            return FormatValueWithUnit(digits, Labels().dB, pair.real()) + u' ' +
                   FormatValueWithUnit(digits, QStringLiteral("°"), pair.imag());
        default:
            return FormatValueWithUnit(digits, {}, pair.real()) + u' ' +
                   FormatValueWithUnit(digits, QStringLiteral("°"), pair.imag());
    }
}

}  // namespace

void TDrawingPlane::PaintChartLabels(const TSubView& graph) {
    const TMeasurement& trace = *graph.ActiveTrace();
    const TChartSquare square(graph.PlotRect);
    if (!trace.IsSmithOrPolarFormat() || square.Radius < 8 * FLineHeight) return;

    // Where the circles cross the real axis, as a part of the full scale, and what they mean.
    struct TLabel {
        double Place;
        double Value;
    };
    std::vector<TLabel> labels;
    const double fullScale = trace.GetFullScale();
    if (trace.Settings().TraceFormat >= TTraceFormat::PLIN) {
        for (int k = 1; k < 5; ++k) labels.push_back({k * 0.2, k * 0.2 * fullScale});
    } else {
        for (const double r : SmithCircles) labels.push_back({(r - 1) / (r + 1) / fullScale, r});
        if (trace.Settings().TraceFormat == TTraceFormat::SADM) {
            for (TLabel& label : labels) label.Place = -label.Place;
            std::ranges::reverse(labels);
        }
    }
    int free = square.Rect().left();
    for (const TLabel& label : labels) {
        const QString text = FormatPlain(label.Value, 4);
        const int x = square.Centre.x() + RoundToInt(label.Place * square.Radius) + 2;
        const QRect place(x, square.Centre.y() + 1, TextWidth(text), FLineHeight);
        if (x < free || RightOf(place) > RightOf(square.Rect()) || MeetsMarkerTable(graph, place)) continue;
        DrawText(x, place.top(), text, FLook.Dim());
        free = RightOf(place);
    }
}

bool TDrawingPlane::MeetsMarkerTable(const TSubView& graph, const QRect& place) const {
    return std::ranges::any_of(graph.Traces,
                               [&](TMeasurement* trace) { return trace->Markers().AnnotationRect.intersects(place); });
}

void TDrawingPlane::PaintPointerReadout(const TSubView& graph) {
    const TMeasurement& trace = *graph.ActiveTrace();
    if (!FCanvas || !FForScreen || !trace.IsSmithOrPolarFormat() ||
        &graph != &FView.SubView(FView.Settings().ActiveSubView))
        return;
    const TChartSquare square(graph.PlotRect);
    const QPoint offset = FHoverPoint - square.Centre;
    if (std::hypot(offset.x(), offset.y()) > square.Radius) return;
    const double unit = trace.GetFullScale() / square.Radius;
    const QString text = ReadoutText(trace, FLook.ValueDigits, {offset.x() * unit, -offset.y() * unit}).trimmed();
    const QPoint place(graph.PlotRect.left() + FCharWidth / 2, BottomOf(graph.PlotRect) - FLineHeight);
    FCanvas->fillRect(QRect(place, QSize(TextWidth(text), FLineHeight)), ToQColor(FLook.Background));
    DrawText(place.x(), place.y(), text, FLook.Marker[static_cast<size_t>(trace.Index() & 7)]);
}
