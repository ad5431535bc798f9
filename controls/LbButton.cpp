#include "controls/LbButton.h"

#include <QKeyEvent>
#include <QPainter>

#include "controls/ControlLook.h"
#include "foundation/Errors.h"

TLbButton::TLbButton(const QString& caption, QWidget* parent) : QPushButton(caption, parent) {
    setAttribute(Qt::WA_Hover);
    setAutoDefault(false);
    connect(this, &QAbstractButton::clicked, this, Guarded([this] { OnClick(); }));
}

QSize TLbButton::sizeHint() const {
    const int lineHeight = LineHeight(font());
    return {fontMetrics().horizontalAdvance(text()) + 2 * lineHeight, lineHeight + 12};
}

void TLbButton::keyPressEvent(QKeyEvent* event) {
    if ((event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) && !event->isAutoRepeat())
        click();
    else
        QPushButton::keyPressEvent(event);
}

void TLbButton::paintEvent(QPaintEvent*) {
    QColor face = PanelPalette().color(isEnabled() && underMouse() ? QPalette::Midlight : QPalette::Button);
    if (isDown()) face = ToQColor(ScaleColor(ToTColor(face), 0.85));
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    const qreal frame = hasFocus() ? 2 : 1;
    painter.setPen(QPen(PanelPalette().color(hasFocus() ? QPalette::Link : QPalette::Light), frame));
    painter.setBrush(face);
    painter.drawRoundedRect(QRectF(rect()).adjusted(frame / 2, frame / 2, -frame / 2, -frame / 2), 4, 4);
    painter.setPen(isEnabled() ? TextColorOn(face) : PanelPalette().color(QPalette::Disabled, QPalette::ButtonText));
    DrawFitted(painter, QRectF(rect()).adjusted(6, 0, -6, 0), text(), font(), Qt::AlignCenter);
}
