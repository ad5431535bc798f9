#pragma once

#include <QPushButton>

#include "foundation/Slot.h"

// The push button of the small forms. Enter presses it when it has the focus, never from a field beside it.
class TLbButton : public QPushButton {
    Q_OBJECT
public:
    explicit TLbButton(const QString& caption, QWidget* parent = nullptr);

    TSlot<> OnClick;

    void SetCaption(const QString& caption) { setText(caption); }

    QSize sizeHint() const override;

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
};
