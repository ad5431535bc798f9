#include "display/DrawingPlane.h"

#include <QAccessibleWidget>
#include <QMouseEvent>
#include <QPainter>
#include <QScopeGuard>
#include <cmath>
#include <utility>

#include "controls/Border.h"
#include "controls/ControlLook.h"
#include "controls/InplacedEdit.h"
#include "display/ChannelWindow.h"
#include "display/ChartLayers.h"
#include "display/PlaneModel.h"
#include "display/ViewProperties.h"
#include "foundation/Errors.h"
#include "foundation/Translate.h"
#include "model/Range.h"
#include "sweep/ScannerModule.h"
#include "traces/Channels.h"
#include "traces/Measurement.h"
#include "traces/MemoryTrace.h"

namespace {

const QColor PrintBorder(178, 178, 178);

}  // namespace

// The area that is painted and takes the pointer.
class TDrawingPlane::TPaintBox : public QWidget {
public:
    explicit TPaintBox(TDrawingPlane& plane) : QWidget(plane.FBasePanel), FPlane(plane) {
        setObjectName(QStringLiteral("PaintBox"));
        setAttribute(Qt::WA_OpaquePaintEvent);
        setMouseTracking(true);
        setAccessibleName(TranslateText(QStringLiteral("Channel")) + u' ' + QString::number(plane.FView.Index() + 1));
    }

    static QAccessibleInterface* MakeAccessible(const QString&, QObject* object) {
        auto* const paintBox = dynamic_cast<TPaintBox*>(object);
        return paintBox ? new TAccessible(*paintBox) : nullptr;
    }

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        GuardedEvent([&] { FPlane.Paint(painter, size(), FPlane.FProperties.Look()); });
        if (FPlane.FEditor) QMetaObject::invokeMethod(&FPlane, &TDrawingPlane::MoveEditor, Qt::QueuedConnection);
    }
    void mousePressEvent(QMouseEvent* event) override {
        GuardedEvent([&] { FPlane.PaintBoxMouseDown(*event); });
    }
    void mouseMoveEvent(QMouseEvent* event) override {
        GuardedEvent([&] { FPlane.PaintBoxMouseMove(*event); });
    }
    void mouseReleaseEvent(QMouseEvent* event) override {
        GuardedEvent([&] { FPlane.PaintBoxMouseUp(*event); });
    }
    void mouseDoubleClickEvent(QMouseEvent* event) override {
        GuardedEvent([&] {
            FPlane.PaintBoxMouseDown(*event);  // the second press of two is a press as well
            FPlane.FWindow.OnDblClick();
        });
    }
    void leaveEvent(QEvent*) override { FPlane.ClearHover(); }
    // Pictures of nine channels on a large screen are worth dropping.
    void hideEvent(QHideEvent*) override { FPlane.FLayers = std::make_unique<TChartLayers>(); }

private:
    // What a chart says is put together only when it is asked for.
    class TAccessible : public QAccessibleWidget {
    public:
        explicit TAccessible(TPaintBox& paintBox)
            : QAccessibleWidget(&paintBox, QAccessible::Chart), FPlane(paintBox.FPlane) {}
        QString text(QAccessible::Text kind) const override {
            return kind == QAccessible::Description ? FPlane.Description() : QAccessibleWidget::text(kind);
        }

    private:
        TDrawingPlane& FPlane;
    };

    TDrawingPlane& FPlane;
};

TDrawingPlane::TDrawingPlane(TChannelWindow& window)
    : FWindow(window),
      FView(window.View()),
      FRange(FView.Range()),
      FProperties(window.Properties()),
      FBasePanel(new QWidget(this)),
      FLayers(std::make_unique<TChartLayers>()) {
    static const bool accessible = (QAccessible::installFactory(&TPaintBox::MakeAccessible), true);
    Q_UNUSED(accessible);
    setObjectName(QStringLiteral("DrawingPlane"));
    FBasePanel->setObjectName(QStringLiteral("BasePanel"));
    FPaintBox = new TPaintBox(*this);
    NestWidgets({this, FBasePanel, FPaintBox});
    // Any size will do: what has no room is left out.
    setMinimumSize(0, 0);
    UseLook(FProperties.Look());
}

TDrawingPlane::~TDrawingPlane() = default;

void TDrawingPlane::Invalidate() {
    if (!FProperties.DrawingAllowed || FProperties.DrawingAllowed()) FPaintBox->update();
}

void TDrawingPlane::RepaintNow() {
    if (!FProperties.DrawingAllowed || FProperties.DrawingAllowed()) FPaintBox->repaint();
}

void TDrawingPlane::RenderTo(QPainter& painter, const QRect& place, const TChartLook& look) {
    painter.save();
    painter.fillRect(place, PrintBorder);
    const QRect inner = place.adjusted(1, 1, -1, -1);
    painter.setClipRect(inner);
    painter.translate(inner.topLeft());

    // A drag goes on where it was, and the screen keeps its pictures.
    std::vector<QRect> tables;
    ForEachTrace(FView, [&](const TMeasurement& trace) { tables.push_back(trace.Markers().AnnotationRect); });
    std::unique_ptr<TChartLayers> layers = std::exchange(FLayers, std::make_unique<TChartLayers>());
    FForScreen = false;
    const auto restore = qScopeGuard([&] {
        FForScreen = true;
        FLayers = std::move(layers);
        painter.restore();
        size_t i = 0;
        ForEachTrace(FView, [&](TMeasurement& trace) { trace.Markers().AnnotationRect = tables[i++]; });
        UseLook(FProperties.Look());
        Layout(FPaintBox->width(), FPaintBox->height());
    });
    Paint(painter, inner.size(), look);
}

void TDrawingPlane::Paint(QPainter& painter, QSize size, const TChartLook& look) {
    UseLook(look);
    Layout(size.width(), size.height());

    painter.setFont(FFont);
    if (IsVoltmeter())
        painter.fillRect(QRect(QPoint(0, 0), size), ToQColor(FLook.Background));
    else
        DrawLayers(painter);
    FCanvas = &painter;
    const auto done = qScopeGuard([this] { FCanvas = nullptr; });
    PaintTitle();
    if (IsVoltmeter()) {
        PaintVoltmeterStrip();
        PaintVoltmeterCaptions();
        PaintVoltmeterReading();
    } else {
        PaintStatusStrip();
        for (int i = 0; i < static_cast<int>(FGrids.size()); ++i)
            if (const TSubView& graph = FView.SubView(i); graph.ActiveTrace() && !graph.PlotRect.isEmpty())
                PaintGraph(graph);
    }
}

void TDrawingPlane::DrawLayers(QPainter& painter) {
    const QTransform device = painter.deviceTransform();
    const double ratio = std::hypot(device.m11(), device.m12());
    std::vector<TTraceLine> lines;
    std::vector<TTestLine> tests;
    for (int i = 0; i < static_cast<int>(FGrids.size()); ++i) {
        const TSubView& graph = FView.SubView(i);
        if (!graph.ActiveTrace() || graph.PlotRect.isEmpty()) continue;
        for (const TMeasurement* const trace : graph.Traces) AddTestLines(graph, *trace, tests);
        AddTraceLines(graph, lines);
    }
    painter.drawImage(0, 0, FLayers->Picture({FSize, ratio, FLook, FGrids}, std::move(lines), std::move(tests)));
}

// Memories, then data, then what belongs to the active trace.
void TDrawingPlane::AddTraceLines(const TSubView& graph, std::vector<TTraceLine>& lines) const {
    const auto add = [&](const TMeasurement& trace, const TMemoryTrace* memory) {
        const TTraceSettings& settings = trace.Settings();
        const bool chart = trace.IsSmithOrPolarFormat();
        TTraceLine line;
        line.Trace = &trace;
        line.Memory = memory;
        line.TraceId = trace.Id();
        line.Revision = memory ? memory->DataRevision() : trace.DataRevision();
        line.Hold = memory ? 0 : static_cast<int>(settings.HoldType);
        line.Axis = trace.Axis();
        line.Plot = graph.PlotRect;
        line.Chart = chart;
        line.Top = chart ? 0 : trace.GetTopValue();
        line.FullScale = trace.GetFullScale();
        line.Width = memory ? FLook.MemoryWidth : FLook.DataWidth;
        line.Color = memory ? ColorOf(FLook.Aux, trace) : ColorOf(FLook.Main, trace);
        lines.push_back(line);
    };
    const auto addMemory = [&](const TMeasurement& trace) {
        const TMemoryTrace* const memory = trace.ShowsMemory() ? trace.Memories().GetActive() : nullptr;
        if (memory && memory->IsStimulusSuitable()) add(trace, memory);
    };
    const auto addData = [&](const TMeasurement& trace) {
        if (trace.ShowsData()) add(trace, nullptr);
    };
    const TMeasurement* const active = graph.ActiveTrace();
    for (const TMeasurement* const trace : graph.Traces)
        if (trace != active) addMemory(*trace);
    for (const TMeasurement* const trace : graph.Traces)
        if (trace != active) addData(*trace);
    addMemory(*active);
    addData(*active);
}

int TDrawingPlane::TraceAt(int x, int y) {
    constexpr double Reach = 4;
    const TSubView& graph = FView.SubView(GraphAt(x, y));
    if (IsVoltmeter() || !graph.ActiveTrace() || !graph.PlotRect.contains(x, y)) return -1;
    std::vector<TTraceLine> lines;
    AddTraceLines(graph, lines);
    int nearest = -1;
    double least = Reach;
    for (const TTraceLine& line : lines) {
        const double distance = FLayers->DistanceTo(line, devicePixelRatioF(), QPointF(x, y), Reach);
        const int index = line.Trace->Index();
        if (distance > least || (distance == least && nearest >= 0 && index > nearest)) continue;
        least = distance;
        nearest = index;
    }
    return nearest;
}

void TDrawingPlane::PaintGraph(const TSubView& graph) {
    PaintCurrentPoint(graph);
    PaintTraceTitles(graph);
    PaintChartLabels(graph);
    PaintHandles(graph);
    PaintMarkers(graph);
    PaintDragReadout(graph);
    PaintPointerReadout(graph);
    PaintFailSign(graph);
}

// In a sweep that lasts, where it has come to.
void TDrawingPlane::PaintCurrentPoint(const TSubView& graph) {
    const TMeasurement& trace = *graph.ActiveTrace();
    if (!FView.SlowSweep || !FRange.Active() || trace.Settings().EnableTransform || trace.IsSmithOrPolarFormat() ||
        FView.Channels().ScannerModule.Scanner.State() != TScannerState::Meas)
        return;
    const int x = StimulusToPixel(graph, trace, trace.GetStimulusValue(FRange.CurrentPoint));
    DrawUprightLine(x, graph.PlotRect, BlendColors(FLook.Font, FLook.Background, 100), Qt::SolidLine);
}

void TDrawingPlane::PaintMarkers(const TSubView& graph) {
    FFlagLabels.clear();
    const auto paint = [this](TMeasurement& trace) {
        ForEachMarker(trace.Markers(), [&](TMarker& marker) {
            PaintMemoryMarkerFlag(trace, marker);
            PaintMarkerFlag(trace, marker);
        });
        PaintMarkerTable(trace);
    };
    TMeasurement* const active = graph.ActiveTrace();
    if (FView.Settings().OneMeasurementMarkers) {
        if (active == &FView.TraceList().Active()) paint(*active);
        return;
    }
    // Tables stand beside those of the traces before them, so places are found in order; the active one is drawn last.
    for (TMeasurement* const trace : graph.Traces)
        if (!FCanvas || trace != active) paint(*trace);
    if (FCanvas) paint(*active);
}

bool TDrawingPlane::IsVoltmeter() const noexcept {
    return FRange.Settings().SweepMode == TSweepMode::VVM;
}

QString TDrawingPlane::Description() const {
    QStringList lines;
    if (FView.Settings().ShowCaption) lines += QString(FView.Settings().MeasCaption).replace(u'\\', u' ');
    ForEachTrace(FView, [&](TMeasurement& trace) {
        lines += TitleLine(trace);
        ForEachMarker(trace.Markers(), [&](const TMarker& marker) {
            lines += QString::number(marker.Number() + 1) + u' ' + StimulusLabel(trace, marker.GetArgumentText()) +
                     u' ' + MarkerReading(trace, marker);
        });
    });
    for (int i = 0; i < FView.GraphCount(); ++i) lines += Failures(FView.SubView(i));
    return lines.join(u'\n');
}
