#pragma once

#include <QElapsedTimer>
#include <QPoint>
#include <QRect>
#include <QWidget>
#include <array>
#include <cstdint>

#include "display/ChartLook.h"
#include "traces/TraceTypes.h"

class QMouseEvent;
class QPainter;
class TChannelWindow;
class TMarker;
class TMeasurement;
class TRange;
class TRangeView;
class TViewProperties;
struct TSubView;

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
        ZoneAveraging,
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

    // Opens the editor over the marker's stimulus; nothing without a marker.
    void EditMarkerStimulus(TMeasurement& trace, TMarker* marker);

private:
    TChannelWindow& FWindow;
    TRangeView& FView;
    TRange& FRange;
    TViewProperties& FProperties;
    QWidget* FBasePanel;  // owner of the editors
    QWidget* FPaintBox;

    std::array<TClickZone, StripZoneCount> FZones;
};
