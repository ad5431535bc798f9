#include <QFontMetricsF>
#include <QPainter>
#include <algorithm>
#include <cmath>

#include "controls/ControlLook.h"
#include "display/DrawingPlane.h"
#include "display/ViewProperties.h"
#include "foundation/TextConversions.h"
#include "traces/Measurement.h"

void TDrawingPlane::UseLook(const TChartLook& look) {
    if (FLook == look && FLineHeight > 1) return;
    FLook = look;
    FFont = look.ChartFont();
    FLineHeight = look.LineHeight();
    FCharWidth = look.CharWidth();
    FAscent = QFontMetrics(FFont).ascent();
}

int TDrawingPlane::TextWidth(const QString& text) const {
    // The font holds the letters of our languages and a few signs; anything else comes from another face.
    const bool own = std::ranges::all_of(text, [](QChar c) { return c.unicode() < 0x500; });
    if (own) return static_cast<int>(text.size()) * FCharWidth;
    return ToInt(std::ceil(QFontMetricsF(FFont).horizontalAdvance(text) - 0.01));
}

QRect TDrawingPlane::DrawText(int x, int y, const QString& text, TColor color) {
    if (FCanvas && !text.isEmpty()) {
        FCanvas->setPen(ToQColor(color));
        FCanvas->drawText(x, y + FAscent, text);
    }
    return {x, y, TextWidth(text), FLineHeight};
}

QRect TDrawingPlane::DrawHoverText(int x, int y, const QString& text, TColor color, bool hover) {
    const QRect place = DrawText(x, y, text, color);
    if (FCanvas && hover && FForScreen) FCanvas->fillRect(x, y + FAscent + 1, place.width(), 1, ToQColor(color));
    return place;
}

QRect TDrawingPlane::DrawInvertedText(int x, int y, const QString& text, TColor color) {
    if (FCanvas) FCanvas->fillRect(x, y, TextWidth(text), FLineHeight, ToQColor(color));
    return DrawText(x, y, text, FLook.Background);
}

void TDrawingPlane::DrawZone(TClickZone& zone, int x, int y, const QString& text, TColor color) {
    zone.Rect = DrawHoverText(x, y, text, color, zone.Hover);
}

void TDrawingPlane::DrawCircles(const QRect& place, TColor color) {
    if (!FCanvas) return;
    FCanvas->save();
    FCanvas->setRenderHint(QPainter::Antialiasing);
    FCanvas->setPen(QPen(ToQColor(color), 1));
    FCanvas->setBrush(Qt::NoBrush);
    const int count = Limit(ToInt(FLook.DataWidth), 1, 3);
    for (int k = 0; k < count; ++k) FCanvas->drawEllipse(QRectF(place).adjusted(k + 0.5, k + 0.5, -k - 0.5, -k - 0.5));
    FCanvas->restore();
}

void TDrawingPlane::DrawPolygon(const QPolygon& polygon, TColor color, bool filled) {
    if (!FCanvas) return;
    FCanvas->save();
    FCanvas->setRenderHint(QPainter::Antialiasing);
    FCanvas->setPen(QPen(ToQColor(color), 1, Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin));
    FCanvas->setBrush(filled ? QBrush(ToQColor(color)) : QBrush(Qt::NoBrush));
    FCanvas->drawPolygon(QPolygonF(polygon).translated(0.5, 0.5));
    FCanvas->restore();
}

void TDrawingPlane::DrawUprightLine(int x, const QRect& plot, TColor color, Qt::PenStyle style) {
    if (!FCanvas) return;
    QPen pen(ToQColor(color), 1, style, Qt::FlatCap);
    if (style == Qt::DotLine) pen.setDashPattern({1, 2});
    FCanvas->setPen(pen);
    FCanvas->drawLine(x, plot.top() + 1, x, BottomOf(plot) - 1);
}

QString TDrawingPlane::StimulusLabel(const TMeasurement& trace, const QString& text) const {
    const bool hidden = FProperties.Flags.DisableFrequencyLabel && trace.Axis().Unit == TTraceAxis::TUnit::MHz;
    return hidden ? QString() : text;
}
