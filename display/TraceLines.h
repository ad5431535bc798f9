#pragma once

#include <QImage>
#include <QPointF>
#include <QRect>
#include <QRgb>
#include <span>
#include <vector>

#include "foundation/ComplexMaths.h"

class QPainter;

// Lines of up to 200,001 points, sharp and anti-aliased, at the cost of the pixels that they cover. Points are pairs as
// traces hold them; one that is not finite makes a gap.

// What a line covers of a plot: its lowest and highest value in each of many narrow columns. Made once for new data;
// serves every scale.
struct TTraceOutline {
    std::vector<double> Low, High;  // Low > High: it does not pass there
};

// `places`: of each point from the left, 0 to 1; empty for evenly spaced points.
TTraceOutline MakeOutline(std::span<const TComplex> points, std::span<const float> places, int columns);

// A plot on an image, in device pixels. Logical pixel (x, y) begins at (x, y) x Ratio.
struct TPlotOnImage {
    QRect Plot;        // logical; lines may also cover the pixels at its right and bottom edge
    double Ratio = 1;  // device pixels of one logical one

    int Columns() const noexcept;  // of an outline: quarters of a device pixel
    QRect DeviceArea() const noexcept;
};

// Draws the outline with `top` at the upper edge of the plot and `top` - `fullScale` at the lower one.
void DrawOutline(QImage& image, const TPlotOnImage& plot, const TTraceOutline& outline, double top, double fullScale,
                 double width, QRgb color);

// The distance in logical pixels from a point to the line; infinite when it is further away than `limit`.
double DistanceToOutline(const TPlotOnImage& plot, const TTraceOutline& outline, double top, double fullScale,
                         QPointF point, double limit);

// A line on a chart, where it may go anywhere: value (a, b) stands at `centre` + (a, -b) x `unit`, in device pixels.
struct TChartMap {
    QPointF Centre;
    double Unit = 1;
    QPointF operator()(TComplex value) const noexcept {
        return {Centre.x() + value.real() * Unit, Centre.y() - value.imag() * Unit};
    }
};
void DrawChartLine(QPainter& painter, const TChartMap& map, std::span<const TComplex> points, double width,
                   const QColor& color);
double DistanceToChartLine(const TChartMap& map, std::span<const TComplex> points, QPointF point);
