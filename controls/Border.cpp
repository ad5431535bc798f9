#include "controls/Border.h"

#include <QPainter>
#include <QVBoxLayout>
#include <algorithm>

#include "controls/ControlLook.h"

void NestWidgets(std::initializer_list<QWidget*> fromOutside) {
    QWidget* outer = nullptr;
    for (QWidget* const inner : fromOutside) {
        if (outer) {
            auto* const layout = new QVBoxLayout(outer);
            layout->setContentsMargins(0, 0, 0, 0);
            layout->addWidget(inner);
        }
        outer = inner;
    }
}

TBorder::TBorder(QWidget* parent) : QWidget(parent) {
    setAutoFillBackground(true);
    setContentsMargins(1, 1, 1, 1);
}

void TBorder::SetBorderWidth(int width) {
    if (width == FBorderWidth) return;
    FBorderWidth = width;
    setContentsMargins(width, width, width, width);
    update();
}

void TBorder::SetBorderwidthNew(int width) {
    FBorderwidthNew = width;
    update();
}

void TBorder::SetBorderLight(int percent) {
    FBorderLight = percent;
    update();
}

void TBorder::SetBorderDark(int percent) {
    FBorderDark = percent;
    update();
}

void TBorder::SetBorderDirection(TBorderDirection direction) {
    FBorderDirection = direction;
    update();
}

void TBorder::SetShowFrame(bool on) {
    FShowFrame = on;
    update();
}

void TBorder::SetWarning(bool warning) {
    if (warning == FWarning) return;
    FWarning = warning;
    if (warning) {
        FOwnPalette = palette();
        const QPalette& panel = PanelPalette();
        QPalette colors = FOwnPalette;
        colors.setColor(QPalette::Window, panel.color(QPalette::ToolTipBase));
        colors.setColor(QPalette::WindowText, panel.color(QPalette::BrightText));
        setPalette(colors);
    } else {
        setPalette(FOwnPalette);
    }
}

QColor TBorder::LightShade(const QColor& panel) const {
    return ToQColor(BlendColors(MakeRGB(255, 255, 255), ToTColor(panel), 2.55 * FBorderLight));
}

QColor TBorder::DarkShade(const QColor& panel) const {
    return ToQColor(ScaleColor(ToTColor(panel), FBorderDark / 100.0));
}

void TBorder::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    const QColor panel = palette().color(QPalette::Window);
    QColor upper = LightShade(panel);
    QColor lower = DarkShade(panel);
    if (FBorderDirection == bdDown) std::swap(upper, lower);
    const int shaded = FBorderwidthNew < 0 ? FBorderWidth : std::min(FBorderwidthNew, FBorderWidth);
    QRect line = rect();
    for (int i = 0; i < shaded; ++i, line.adjust(1, 1, -1, -1)) {
        painter.fillRect(line.left(), line.top(), line.width(), 1, upper);
        painter.fillRect(line.left(), line.top(), 1, line.height(), upper);
        painter.fillRect(line.left(), line.bottom(), line.width(), 1, lower);
        painter.fillRect(line.right(), line.top(), 1, line.height(), lower);
    }
    if (FShowFrame) {
        painter.setPen(DarkShade(panel));
        painter.drawRect(line.adjusted(1, 1, -2, -2));
    }
}
