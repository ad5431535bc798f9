#pragma once

#include "controls/SoftKey.h"
#include "foundation/Slot.h"

// The top key of a bar: names the bar and leads back. It takes the keyboard for the whole bar.
class TVxlButton : public TSoftKey {
    Q_OBJECT
public:
    explicit TVxlButton(TVxlButtonBar* bar);

    TSlot<> OnClick;  // before the return

protected:
    void Press() override;
    QFont CaptionFont() const override;
    bool event(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    TVxlButtonBar& FBar;
};
