#pragma once

#include <QFont>
#include <QPoint>
#include <QPointer>
#include <QRect>
#include <QWidget>
#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "display/ChartGrid.h"
#include "display/ChartLook.h"
#include "foundation/ComplexMaths.h"
#include "traces/TraceTypes.h"

class QMouseEvent;
class QPainter;
class TChannelWindow;
class TChartLayers;
class TInplacedEdit;
class TInplacedListBox;
class TMarker;
class TMarkerList;
class TMeasurement;
class TRange;
class TRangeView;
class TViewProperties;
struct TSubView;
struct TTestLine;
struct TTraceLine;
struct TValueEntry;

// The chart of a channel: graphs with their traces, markers and tests, a title line for every trace, the title of the
// channel and the strip with its stimulus settings; in voltmeter mode one reading in large digits. Most texts open an
// editor when they are clicked; markers, scales and axes are dragged.
//
// One paint has two passes over the same painters: the layout, without a canvas, finds where every text goes and writes
// the rectangles that the pointer can hit, in the graphs, traces and markers of the channel; the drawing follows it.
// Nothing else of the channel is changed.
class TDrawingPlane : public QWidget {
    Q_OBJECT
public:
    // The fields around the graphs.
    enum TStripZone {
        ZoneStartLabel,
        ZoneStartValue,
        ZonePoints,
        ZonePower,
        ZoneStopLabel,
        ZoneStopValue,
        ZoneSweepType,
        ZoneCorrection,
        ZoneTitle,
        ZoneIFBW,
        ZoneVVMParameter,
        ZoneVVMFormat,
        ZoneVVMFrequency,
        ZoneVVMPower,
        StripZoneCount
    };

    explicit TDrawingPlane(TChannelWindow& window);
    ~TDrawingPlane() override;

    void Invalidate();  // a paint is wanted; several requests give one
    void RepaintNow();  // paints before it returns
    // Paints the channel in another look, hidden or not, and leaves the screen as it is.
    void RenderTo(QPainter& painter, const QRect& place, const TChartLook& look);

    // Finds all places for a chart of this size. Every paint does it; needs no screen.
    void Layout(int width, int height);
    const TClickZone& Zone(TStripZone zone) const noexcept { return FZones[zone]; }
    int TraceAt(int x, int y);  // the trace whose line passes there, -1 for none

    QWidget& PaintBox() const noexcept { return *FPaintBox; }  // takes the pointer; all coordinates are its own
    QString Description() const;                               // what the chart says, for people who do not see it

    // Opens the editor over the marker's stimulus; nothing without a marker.
    void EditMarkerStimulus(TMeasurement& trace, TMarker* marker);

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

    // ---- DrawingPlane.cpp: the order of a paint
    void Paint(QPainter& painter, QSize size, const TChartLook& look);
    void DrawLayers(QPainter& painter);
    void AddTraceLines(const TSubView& graph, std::vector<TTraceLine>& lines) const;
    void PaintGraph(const TSubView& graph);
    void PaintCurrentPoint(const TSubView& graph);
    void PaintMarkers(const TSubView& graph);
    bool IsVoltmeter() const noexcept;

    // ---- ChartText.cpp. They return where the text stands; without a canvas they draw nothing.
    void UseLook(const TChartLook& look);
    int TextWidth(const QString& text) const;
    QRect DrawText(int x, int y, const QString& text, TColor color);
    QRect DrawHoverText(int x, int y, const QString& text, TColor color, bool hover);
    QRect DrawInvertedText(int x, int y, const QString& text, TColor color);
    void DrawZone(TClickZone& zone, int x, int y, const QString& text, TColor color);
    void DrawCircles(const QRect& place, TColor color);
    void DrawPolygon(const QPolygon& polygon, TColor color, bool filled);
    void DrawUprightLine(int x, const QRect& plot, TColor color, Qt::PenStyle style);
    QString StimulusLabel(const TMeasurement& trace, const QString& text) const;

    // ---- PlaneLayout.cpp
    void LayoutZones();
    void LayoutGraphs();
    void LayoutGraph(int index, int labelWidth);
    std::vector<TMeasurement*> TitledTraces(const TSubView& graph) const;
    void ClearEmptyHover();
    void SelectSubViewAt(int x, int y);
    int GraphAt(int x, int y) const;  // the active graph when there is none
    TSubView& GraphOf(const TMeasurement& trace) const;

    // ---- StatusStrip.cpp
    void PaintTitle();
    void PaintStatusStrip();
    void PaintVoltmeterStrip();
    struct TStripItem {
        QString Text;
        TClickZone* Zone;  // null for a text that takes no click
    };
    void PaintStripItems(const std::vector<TStripItem>& items, int left, int right, bool endsAtRight);
    TStripItem AveragingItem() const;

    // ---- TraceTitles.cpp
    void PaintTraceTitles(const TSubView& graph);
    void PaintTraceTitle(const TSubView& graph, TMeasurement& trace, int y);
    struct TTitleText;
    std::vector<TTitleText> TitleTexts(TMeasurement& trace) const;
    QString TitleLine(TMeasurement& trace) const;

    // ---- ChartGrid.cpp
    void LayoutGrid(const TSubView& graph, TGraphGrid& grid);
    int StimulusToPixel(const TSubView& graph, const TMeasurement& trace, double stimulus) const;
    int ValueToPixel(const TSubView& graph, const TMeasurement& trace, double value) const;
    void LayoutHandles(const TSubView& graph);
    void PaintHandles(const TSubView& graph);

    // ---- PolarCharts.cpp
    void PaintChartLabels(const TSubView& graph);
    void PaintPointerReadout(const TSubView& graph);
    double PlaceOnChart(const TMeasurement& trace, const TMarker& marker, QPoint point) const;
    int MarkerTablesAt(const TSubView& graph, const QRect& place) const;  // pixels of them that it would cover

    // ---- LimitOverlays.cpp
    void AddTestLines(const TSubView& graph, const TMeasurement& trace, std::vector<TTestLine>& lines) const;
    QStringList Failures(const TSubView& graph) const;
    void PaintFailSign(const TSubView& graph);

    // ---- VoltmeterDisplay.cpp
    void PaintVoltmeterCaptions();
    void PaintVoltmeterReading();

    // ---- MarkerPainting.cpp
    void PaintMarkerFlag(TMeasurement& trace, TMarker& marker);
    void PaintMemoryMarkerFlag(TMeasurement& trace, TMarker& marker);
    void PaintMarkerTable(TMeasurement& trace);
    struct TFlag {
        double Value;
        TComplex ChartValue;
        TColor Color;
        bool Tick;
        QRect GivesWayTo;
    };
    struct TFlagPlace {
        QRect Rect;
        bool Below;
    };
    TFlagPlace PaintFlag(TMeasurement& trace, const TMarker& marker, const TFlag& flag);
    bool IsActive(const TMeasurement& trace, const TMarker& marker) const noexcept;
    void PaintTick(const TMeasurement& trace, const TMarker& marker, TColor color);
    void LayoutTick(const TMeasurement& trace, TMarker& marker) const;
    struct TTableLine;
    std::vector<TTableLine> MarkerLines(TMeasurement& trace, bool numbers, bool stimuli) const;
    std::vector<TTableLine> AnalysisLines(TMeasurement& trace);
    void HideMarkerTable(TMeasurement& trace) const;
    std::vector<TMeasurement*> TablesBefore(const TMeasurement& trace) const;
    std::optional<QPoint> MarkerTablePlace(const TMeasurement& trace, QSize size) const;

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
    void PaintDragReadout(const TSubView& graph);
    TMarkerList& MovedTable(TMeasurement& trace) const;
    void OpenEditorAt(bool leftButton);

    // ---- StripEditors.cpp
    // Over the text that stands there, wherever that moves.
    void OpenEditor(const std::function<QRect()>& place, TColor color, TValueEntry entry);
    void OpenStripEditor(TStripZone zone, TValueEntry entry);
    void MoveEditor();
    TInplacedListBox* OpenList(const QRect& zone, const QString& sample, TColor color, std::function<void(int)> select);
    void ToggleCenterSpan();
    void EditStartValue();
    void EditStopValue();
    void EditPoints();
    void ShowPointsList();
    void EditPower();
    void ShowPowers(const QRect& zone);
    void ShowPowerList();
    void ShowSweepTypeList();
    void ShowIFBWList();
    void EditTitle();
    bool IsVVMSourceOn() const noexcept;
    void EditVVMFrequency();
    void EditVVMPower();
    void ShowVVMPowerList();
    void ShowVVMParameterList();
    void ShowVVMFormatList();

    // ---- TitleEditors.cpp
    TInplacedListBox* OpenTraceList(const TMeasurement& trace, const QRect& zone, const QString& sample,
                                    std::function<void(int)> select);
    void ShowParameterList(TMeasurement& trace);
    void ShowFormatList(TMeasurement& trace);
    void EditScale(TMeasurement& trace);
    void EditRefValue(TMeasurement& trace);
    void ShowDisplayList(TMeasurement& trace);
    void ShowMemoryList(TMeasurement& trace);

    TChannelWindow& FWindow;
    TRangeView& FView;
    TRange& FRange;
    TViewProperties& FProperties;
    QWidget* FBasePanel;  // owner of the editors
    QWidget* FPaintBox;

    // The paint under way.
    QPainter* FCanvas = nullptr;  // null while measuring
    bool FForScreen = true;       // hover and drag marks are shown
    TChartLook FLook;
    QFont FFont;
    int FLineHeight = 1;
    int FCharWidth = 1;
    int FAscent = 1;

    // What the last layout found.
    QSize FSize;
    QRect FChartArea;
    int FTitleLines = 0;
    std::array<TClickZone, StripZoneCount> FZones;
    std::vector<QRect> FFlagLabels;         // of the markers painted so far in a graph
    std::array<TGraphGrid, 8> FGrids;       // one for each graph
    std::unique_ptr<TChartLayers> FLayers;  // what is kept from one paint to the next

    TPointerKind FPointerKind = pkNone;
    bool FPressed = false;
    QPoint FDownPoint, FLastPoint;
    QPoint FHoverPoint{1, 1};  // (1, 1): the pointer is elsewhere
    QPoint FTip;               // of a dragged marker, seen from the pointer
    double FDragValue = 0;
    int FHoverSubView = 0;
    TPointed FPointed;        // what was found under the pointer last
    uint64_t FDragTrace = 0;  // Id of the trace whose axes are dragged

    QPointer<TInplacedEdit> FEditor;  // the one opened last
    std::function<QRect()> FEditorPlace;
};
