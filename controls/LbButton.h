#pragma once

#include <QColor>
#include <QPushButton>

#include "foundation/Slot.h"

// The push button of the small forms. Enter presses it when it has the focus, never from a field beside it.
class TLbButton : public QPushButton {
    Q_OBJECT
public:
    explicit TLbButton(const QString& caption, QWidget* parent = nullptr);

    TSlot<> OnClick;

    void SetCaption(const QString& caption) { setText(caption); }
    void SetColor(const QColor& color);
    void SetHotTrackColor(const QColor& color);  // under the pointer

    QSize sizeHint() const override;

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    QColor FColor;
    QColor FHotTrackColor;
};
