#pragma once

#include <QPoint>
#include <QRect>
#include <QString>
#include <algorithm>
#include <array>
#include <vector>

#include "display/ChartLook.h"

class QPainter;
struct TChartCanvas;
struct TSubView;

// Rectangles of the charts run from their left and top edge to a right and bottom edge that they do not contain.
inline int RightOf(const QRect& place) noexcept {
    return place.left() + place.width();
}
inline int BottomOf(const QRect& place) noexcept {
    return place.top() + place.height();
}
inline QRect FromEdges(int left, int top, int right, int bottom) noexcept {
    return {left, top, right - left, bottom - top};
}

enum class TChartKind { None, Rectangular, Impedance, Admittance, Polar };

// The still part of one graph, as found by the layout: drawn once and kept until it differs.
struct TGraphGrid {
    struct TLabel {
        QPoint Place;  // upper left corner
        QString Text;
        TColor Color = 0;
        bool operator==(const TLabel&) const = default;
    };

    QRect Frame;  // empty for a single graph
    TColor FrameColor = 0;
    TChartKind Kind = TChartKind::None;
    QRect Plot;
    QRect AxisStrip;                 // ground of the stimulus labels
    std::vector<int> Rows, Columns;  // lines, logical pixels
    int ReferenceRow = -1;
    double Unit = 1;  // of Smith and polar charts: pixels of a reflection of 1
    std::vector<TLabel> Labels;

    bool operator==(const TGraphGrid&) const = default;
};

// What stands behind the plot of the graph.
void LayoutGrid(const TChartCanvas& canvas, TChartFlags flags, const TSubView& graph, TGraphGrid& grid);

// `painter` has logical coordinates, of which one is `ratio` device pixels.
void DrawGrid(QPainter& painter, const TGraphGrid& grid, const TChartLook& look, double ratio);

// The square that a Smith or polar chart fills, in the middle of its plot.
struct TChartSquare {
    explicit TChartSquare(const QRect& plot) noexcept
        : Centre(plot.left() + plot.width() / 2, plot.top() + plot.height() / 2),
          Radius(std::min(plot.width(), plot.height()) / 2) {}
    QRect Rect() const noexcept { return {Centre.x() - Radius, Centre.y() - Radius, 2 * Radius, 2 * Radius}; }

    QPoint Centre;
    int Radius;
};

// The circles of resistance or conductance of a Smith chart.
constexpr std::array<double, 6> SmithCircles{0, 0.2, 0.5, 1, 2, 5};
