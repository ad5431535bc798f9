#pragma once

#include <QImage>
#include <QPolygonF>
#include <QSize>
#include <array>
#include <cstdint>
#include <vector>

#include "display/ChartGrid.h"
#include "display/ChartLook.h"
#include "display/TraceLines.h"
#include "traces/TraceCurve.h"

class TMeasurement;
class TMemoryTrace;

// A line of a test over a plot.
struct TTestLine {
    QRect Plot;
    QPolygonF Line;
    TColor Color = 0;
    bool Dashed = false;
    bool operator==(const TTestLine&) const = default;
};

// A line of a trace or memory, with all that its picture depends on.
struct TTraceLine {
    // What is shown.
    const TMeasurement* Trace = nullptr;
    const TMemoryTrace* Memory = nullptr;  // null: the data of the trace
    uint64_t TraceId = 0;
    uint64_t Revision = 0;
    int Hold = 0;
    TTraceAxis Axis;
    // Where and how.
    QRect Plot;
    bool Chart = false;  // on a Smith or polar chart
    double Top = 0, FullScale = 1;
    double Width = 1;
    TColor Color = 0;

    bool operator==(const TTraceLine&) const = default;
    bool SameData(const TTraceLine& other) const noexcept {
        return TraceId == other.TraceId && Memory == other.Memory && Revision == other.Revision && Hold == other.Hold &&
               Axis == other.Axis;
    }
    std::span<const TComplex> Points() const;
};

// The pictures that a channel keeps from one paint to the next: its grids, and over these its traces and tests. Each is
// kept with what it was made from, and made anew when that differs.
class TChartLayers {
public:
    struct TGrids {
        QSize Size;  // logical
        double Ratio = 0;
        TChartLook Look;
        std::array<TGraphGrid, 8> Graphs;
        bool operator==(const TGrids&) const = default;
    };
    const QImage& Picture(const TGrids& grids, std::vector<TTraceLine> lines, std::vector<TTestLine> tests);

    // In logical pixels; infinite when the line passes further away than `limit`.
    double DistanceTo(const TTraceLine& line, double ratio, QPointF point, double limit);

private:
    struct TOutline {
        TTraceLine Line;
        int Columns = 0;
        TTraceOutline Outline;
        bool Used = true;
    };
    // Where the points of a trace stand on its axis.
    struct TPlaces {
        TTraceAxis Axis;
        uint64_t PointsRevision = 0;
        bool OwnFrequencies = false;
        std::vector<float> Places;  // empty: evenly
        bool Used = true;
    };

    void DrawGrids();
    void DrawTraces();
    const TTraceOutline& OutlineOf(const TTraceLine& line, int columns);
    const std::vector<float>& PlacesOf(const TMeasurement& trace, const TTraceAxis& axis);

    TGrids FGrids;
    std::vector<TTraceLine> FLines;
    std::vector<TTestLine> FTests;
    QImage FGridLayer, FTraceLayer;
    std::vector<TOutline> FOutlines;
    std::vector<TPlaces> FPlaces;
};
