#pragma once

#include <QFont>
#include <QRect>
#include <QString>

#include "display/ChartLook.h"

class QPainter;
class QPolygon;

// Draws the texts and signs of a chart in one look. Without a painter it draws nothing, but still tells where a text
// stands: so a chart is laid out and drawn by the same code.
struct TChartCanvas {
    explicit TChartCanvas(const TChartLook& look);

    int TextWidth(const QString& text) const;

    // They return where the text stands; x and y are its upper left corner.
    QRect DrawText(int x, int y, const QString& text, TColor color) const;
    QRect DrawHoverText(int x, int y, const QString& text, TColor color, bool hover) const;
    QRect DrawInvertedText(int x, int y, const QString& text, TColor color) const;

    void DrawCircles(const QRect& place, TColor color) const;
    void DrawPolygon(const QPolygon& polygon, TColor color, bool filled) const;
    void DrawUprightLine(int x, const QRect& plot, TColor color, Qt::PenStyle style) const;

    TChartLook Look;
    QFont Font;
    int LineHeight;
    int CharWidth;
    int Ascent;

    QPainter* Painter = nullptr;  // null while measuring
    bool MarksHover = true;       // texts under the pointer are marked
};
