#pragma once

#include <QPoint>
#include <QRect>
#include <QString>
#include <array>
#include <vector>

#include "display/ChartCanvas.h"
#include "display/ChartGrid.h"
#include "display/ChartLayers.h"
#include "display/ChartLook.h"
#include "traces/TraceTypes.h"

class QPainter;
class TRange;
class TRangeView;
struct TSubView;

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

// What a chart shows of the pointer, besides the texts that are marked under it.
struct TPointerMarks {
    QPoint Place;                         // a round chart tells its value there
    bool Pressed = false;                 // marker tables stay where they are
    const TSubView* DragGraph = nullptr;  // whose stimulus axis is dragged, if any
    double DragPlace = 0;                 // where it was taken: 0 at its start, 1 at its end
    QString DragText;                     // the new value
};

// Finds all places of the chart of a channel, and paints it in any look. The chart has graphs with their traces,
// markers and tests, a title line for every trace, the title of the channel and the strip with its stimulus settings;
// in voltmeter mode one reading in large digits.
//
// The layout runs the same painters as the drawing, with a canvas that only measures. They write the rectangles that
// the pointer can hit into the graphs, traces and markers of the channel. Nothing else of the channel is changed.
class TChartPainter {
public:
    TChartPainter(TRangeView& view, const TChartFlags& flags, const TChartLook& look);

    // Needs no screen. `keepMarkerTables`: they stay where they are, since one may be dragged.
    void Layout(QSize size, const TChartLook& look, bool keepMarkerTables);
    // After a layout of its own. On paper there is no pointer.
    void Paint(QPainter& painter, QSize size, const TChartLook& look, const TPointerMarks* pointer);
    void DropPictures() { FLayers = {}; }  // they are made anew by the next paint

    // What the last layout found.
    const TChartCanvas& Canvas() const noexcept { return FCanvas; }  // to measure texts in the same look
    QSize Size() const noexcept { return FSize; }
    int GraphAt(QPoint point) const;               // the active graph when there is none
    int TraceAt(QPoint point, double pixelRatio);  // the trace whose line passes there, -1 for none
    std::array<TClickZone, StripZoneCount> Zones;  // who follows the pointer writes their hover marks

    QString Description() const;  // what the chart says, for people who do not see it

private:
    // ---- ChartPainter.cpp: the order of a paint
    void DrawLayers(QPainter& painter);
    void PaintGraph(const TSubView& graph, const TPointerMarks* pointer) const;
    void PaintCurrentPoint(const TSubView& graph) const;
    void PaintDragReadout(const TPointerMarks& pointer) const;

    // ---- ChartLayout.cpp
    void ClearPlaces();
    void ClearEmptyHover();
    void LayoutGraphs();
    void LayoutGraph(int index, int labelWidth);

    // ---- StatusStrip.cpp
    int SideMargin() const noexcept { return 2 * FCanvas.CharWidth + 1; }  // of the texts around the graphs
    void DrawZone(TClickZone& zone, int x, int y, const QString& text) const;
    void PaintTitle();
    void PaintStatusStrip();
    void PaintVoltmeterStrip();
    struct TStripItem {
        QString Text;
        TClickZone* Zone;  // null for a text that takes no click
    };
    void PaintStripItems(const std::vector<TStripItem>& items, int left, int right, bool endsAtRight);
    TStripItem AveragingItem() const;

    // ---- VoltmeterDisplay.cpp
    void PaintVoltmeterCaptions();
    void PaintVoltmeterReading() const;

    TRangeView& FView;
    TRange& FRange;
    const TChartFlags& FFlags;
    TChartCanvas FCanvas;
    TChartLayers FLayers;  // pictures kept from one paint to the next

    QSize FSize;
    QRect FChartArea;
    int FTitleLines = 0;
    bool FKeepMarkerTables = false;
    std::array<TGraphGrid, 8> FGrids;  // one for each graph
};
