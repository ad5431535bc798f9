#pragma once

#include <QPolygonF>
#include <span>

// Circles and traces of round charts, cut off where the chart ends. They may be of any size and lie anywhere.

struct TChartCircle {
    QPointF Center;
    double Radius = 0;
};

// The part of a circle that lies inside the other one.
QPolygonF CircleInside(const TChartCircle& circle, const TChartCircle& clip);

// A trace that is held to the rectangle: what lies beyond one edge runs along that edge. Points that aren't numbers are
// left out.
QPolygonF TraceInside(std::span<const QPointF> trace, const QRectF& box);
