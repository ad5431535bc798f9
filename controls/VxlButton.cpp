#include "controls/VxlButton.h"

#include <QKeyEvent>
#include <QPainter>

#include "controls/ControlLook.h"
#include "controls/VxlButtonBar.h"

TVxlButton::TVxlButton(TVxlButtonBar* bar) : TSoftKey(bar), FBar(*bar) {
    setFocusPolicy(Qt::StrongFocus);
}

void TVxlButton::Press() {
    const QPointer<TVxlButton> self = this;
    OnClick();
    if (self && Link()) Link()->SetTopmost();
}

QFont TVxlButton::CaptionFont() const {
    QFont bold = font();
    bold.setBold(true);
    return bold;
}

bool TVxlButton::event(QEvent* event) {
    // Before the base class takes the Tab key for itself.
    if (event->type() == QEvent::KeyPress && FBar.HandleKey(*static_cast<QKeyEvent*>(event))) return true;
    if (event->type() == QEvent::FocusIn || event->type() == QEvent::FocusOut) FBar.SelectionLookChanged();
    // After Qt's own report, which names the top key.
    if (event->type() == QEvent::FocusIn)
        QMetaObject::invokeMethod(
            this,
            [this] {
                if (hasFocus()) FBar.ReportSelection();
            },
            Qt::QueuedConnection);
    return TSoftKey::event(event);
}

void TVxlButton::keyPressEvent(QKeyEvent* event) {
    event->ignore();  // the bar has taken what is for it
}

void TVxlButton::paintEvent(QPaintEvent*) {
    const QPalette& palette = PanelPalette();
    QPainter painter(this);
    painter.fillRect(rect(), palette.color(isDown() && Link() ? QPalette::Button : QPalette::Mid));
    const QColor text = palette.color(isEnabled() ? QPalette::Active : QPalette::Disabled, QPalette::ButtonText);
    if (Link()) {
        DrawChevron(painter, true, text);
        painter.translate(TextMargin / 2, 0);  // long titles keep clear of it
    }
    DrawTexts(painter, text, isEnabled() ? palette.color(QPalette::Link) : text);
    painter.resetTransform();
    if (hasFocus()) painter.fillRect(0, height() - 2, width(), 2, palette.color(QPalette::Link));
}
