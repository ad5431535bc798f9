#pragma once

#include <QDialog>

struct TMainModule;

// What program and instrument this is. Any key and any click close it.
class TAboutFrm : public QDialog {
public:
    explicit TAboutFrm(TMainModule& main);

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
};
