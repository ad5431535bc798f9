#pragma once

#include <QPoint>
#include <QWidget>
#include <cstdint>

#include "display/ChartEditors.h"
#include "display/ChartPainter.h"

class QMouseEvent;
class TChannelWindow;
class TMarker;
class TMarkerList;
class TMeasurement;
class TRange;
class TRangeView;
class TViewProperties;

// The chart of a channel on the screen, with the pointer over it: most texts open an editor when they are clicked;
// markers, scales and axes are dragged. What it shows is painted by its TChartPainter.
class TDrawingPlane : public QWidget {
    Q_OBJECT
public:
    using TStripZone = ::TStripZone;  // the fields around the graphs
    using enum ::TStripZone;

    explicit TDrawingPlane(TChannelWindow& window);

    void Invalidate();  // a paint is wanted; several requests give one
    void RepaintNow();  // paints before it returns
    // Paints the channel in another look, hidden or not, and leaves the screen as it is.
    void RenderTo(QPainter& painter, const QRect& place, const TChartLook& look);

    // Finds all places for a chart of this size. Every paint does it; needs no screen.
    void Layout(int width, int height);
    const TClickZone& Zone(TStripZone zone) const noexcept { return FChart.Zones[zone]; }
    // The trace whose line passes there, -1 for none.
    int TraceAt(int x, int y) { return FChart.TraceAt({x, y}, devicePixelRatioF()); }

    QWidget& PaintBox() const noexcept { return *FPaintBox; }  // takes the pointer; all coordinates are its own

    // Opens the editor over the marker's stimulus; nothing without a marker.
    void EditMarkerStimulus(TMeasurement& trace, TMarker* marker);
    // The same for the title of the channel, which has to be in view.
    void EditTitle();

private:
    class TPaintBox;

    // What lies under the pointer.
    enum TPointerKind {
        pkNone,
        pkMarkerReadout,
        pkMarkerSymbol,
        pkMarkerTable,
        pkTraceTitle,
        pkRefPosition,
        pkZone,
        pkScaleTop,
        pkRefValue,
        pkScaleBottom,
        pkStimulusStart,
        pkStimulusStop,
        pkStimulusCenter,
        pkGateCenter,
        pkGateStop,
        pkGateStart
    };

    // ---- PlanePointer.cpp
    void PaintBoxMouseDown(const QMouseEvent& event);
    void PaintBoxMouseMove(const QMouseEvent& event);
    void PaintBoxMouseUp(const QMouseEvent& event);
    void EnsureLayout();
    void InvalidateIfEnabled();
    struct TPointed {
        TPointerKind Kind = pkNone;
        uint64_t Trace = 0;  // Id; 0: it belongs to none
        uint64_t Marker = 0;
    };
    TPointed PointedAt(QPoint point) const;
    static Qt::CursorShape CursorOf(TPointerKind kind) noexcept;
    void SetPointerKind(TPointerKind kind);
    void Hover(QPoint point);
    void ClearHover();
    bool IsDragged(QPoint point) const;  // far enough from where it was pressed
    void Drag(QPoint point);
    void UpdateDragValue();
    void ApplyDrag();
    TPointerMarks PointerMarks() const;
    TMarkerList& MovedTable(TMeasurement& trace) const;

    TChannelWindow& FWindow;
    TRangeView& FView;
    TRange& FRange;
    TViewProperties& FProperties;
    TChartPainter FChart;
    QWidget* FBasePanel;  // owner of the editors
    QWidget* FPaintBox;
    TChartEditors FEditors;

    TPointerKind FPointerKind = pkNone;
    bool FPressed = false;
    QPoint FDownPoint, FLastPoint;
    QPoint FHoverPoint{1, 1};  // (1, 1): the pointer is elsewhere
    QPoint FTip;               // of a dragged marker, seen from the pointer
    double FDragValue = 0;
    int FHoverSubView = 0;
    TPointed FPointed;        // what was found under the pointer last
    uint64_t FDragTrace = 0;  // Id of the trace whose axes are dragged
};
