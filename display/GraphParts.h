#pragma once

#include <QPoint>
#include <QString>
#include <QStringList>
#include <vector>

#include "display/ChartLook.h"

class QRect;
class TMarker;
class TMeasurement;
struct TChartCanvas;
struct TSubView;
struct TTestLine;

// The parts of a graph that are painted over its grid and its lines, each for itself. With a canvas that measures they
// write where they stand into the graph, its traces and markers; with one that draws they follow that.

// ---- TraceTitles.cpp: a line of texts for every trace, above the plot
int PaintTraceTitles(const TChartCanvas& canvas, const TSubView& graph);  // tells how many lines there are
QString TitleLine(TMeasurement& trace);

// ---- MarkerPainting.cpp: flags on the traces, and a table of readings for every trace
// A layout with `keepTables` leaves the tables where they are.
void PaintMarkers(const TChartCanvas& canvas, TChartFlags flags, const TSubView& graph, bool keepTables);
// The traces before this one in its graph that have a table: aligned tables stand beside or below each other.
std::vector<TMeasurement*> TablesBefore(const TMeasurement& trace);
int MarkerTablesAt(const TSubView& graph, const QRect& place);  // pixels of them that it would cover

// ---- PlotHandles.cpp: the triangles at the reference levels and the gate, which are dragged
void LayoutHandles(const TChartCanvas& canvas, const TSubView& graph);
void PaintHandles(const TChartCanvas& canvas, const TSubView& graph);
int StimulusToPixel(const TSubView& graph, const TMeasurement& trace, double stimulus);
int ValueToPixel(const TSubView& graph, const TMeasurement& trace, double value);

// ---- PolarCharts.cpp: what only Smith and polar charts have
// Where circles cross the real axis, as a part of the full scale, and what they mean.
struct TCircleLabel {
    double Place;
    QString Text;
};
std::vector<TCircleLabel> CircleLabels(const TMeasurement& trace);
void PaintChartLabels(const TChartCanvas& canvas, const TSubView& graph);
void PaintPointerReadout(const TChartCanvas& canvas, const TSubView& graph, QPoint pointer);
// Where on its axis a marker stands that was drawn to this point.
double PlaceOnChart(const TMeasurement& trace, const TMarker& marker, QPoint point);

// ---- LimitOverlays.cpp: the three tests of a trace
void AddTestLines(const TChartLook& look, const TMeasurement& trace, std::vector<TTestLine>& lines);
QStringList Failures(const TSubView& graph);
void PaintFailSign(const TChartCanvas& canvas, const TSubView& graph);
