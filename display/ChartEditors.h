#pragma once

#include <QPointer>
#include <QRect>
#include <functional>

#include "display/ChartPainter.h"

class QWidget;
class TChannelWindow;
class TInplacedEdit;
class TInplacedListBox;
class TMarker;
class TMeasurement;
class TRange;
class TRangeView;
class TViewProperties;
struct TValueEntry;

// The editors and lists that open over the texts of a chart.
//
// They keep references to the channel, which outlives its window. Traces and markers are looked up at every use: a
// remote client may delete them meanwhile.
class TChartEditors {
public:
    // `owner` holds the editors; it has the coordinates of the chart.
    TChartEditors(TChannelWindow& window, const TChartPainter& chart, QWidget& owner);

    void OpenHovered(bool leftButton);  // that of the text under the pointer, if any
    void EditMarkerStimulus(TMeasurement& trace, const TMarker& marker);
    void EditTitle();
    void FollowText();  // after each paint: the open editor moves with its text

private:
    // ---- ChartEditors.cpp
    void OpenEditor(const std::function<QRect()>& place, TColor color, TValueEntry entry);
    TInplacedListBox* OpenList(const QRect& zone, const QString& sample, TColor color, std::function<void(int)> select);

    // ---- StripEditors.cpp
    void OpenStripEditor(TStripZone zone, TValueEntry entry);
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
    void EditVVMFrequency();
    void EditVVMPower();
    void ShowVVMPowerList();
    void ShowVVMParameterList();
    void ShowVVMFormatList();

    // ---- TraceEditors.cpp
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
    const TViewProperties& FProperties;
    const TChartPainter& FChart;
    QWidget& FOwner;

    QPointer<TInplacedEdit> FEditor;  // the one opened last
    std::function<QRect()> FEditorPlace;
};
