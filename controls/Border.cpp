#include "controls/Border.h"

#include <QPainter>
#include <QVBoxLayout>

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

void TBorder::SetBorderDirection(TBorderDirection direction) {
    FBorderDirection = direction;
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

void TBorder::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    const QColor panel = palette().color(QPalette::Window);
    QColor upper = ToQColor(BlendColors(MakeRGB(255, 255, 255), ToTColor(panel), 76.5));
    QColor lower = ToQColor(ScaleColor(ToTColor(panel), 0.7));
    if (FBorderDirection == bdDown) std::swap(upper, lower);
    QRect line = rect();
    for (int i = 0; i < FBorderWidth; ++i, line.adjust(1, 1, -1, -1)) {
        painter.fillRect(line.left(), line.top(), line.width(), 1, upper);
        painter.fillRect(line.left(), line.top(), 1, line.height(), upper);
        painter.fillRect(line.left(), line.bottom(), line.width(), 1, lower);
        painter.fillRect(line.right(), line.top(), 1, line.height(), lower);
    }
}
