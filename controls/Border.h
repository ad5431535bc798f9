#pragma once

#include <QWidget>
#include <initializer_list>

enum TBorderDirection { bdUp, bdDown };

// Each widget fills the one before it.
void NestWidgets(std::initializer_list<QWidget*> fromOutside);

// A panel with a shaded frame around its content: charts, tables, the fields of the status bar. Its layout lies inside
// the frame. The panel's colour is the `Window` colour of its palette.
class TBorder : public QWidget {
    Q_OBJECT
public:
    explicit TBorder(QWidget* parent = nullptr);

    void SetBorderWidth(int width);                       // inset of the content on every side
    void SetBorderDirection(TBorderDirection direction);  // bdUp: raised, bdDown: sunken

    // Shows the labels of the panel in the warning colours. Does not depend on whether the panel is visible.
    bool Warning() const noexcept { return FWarning; }
    void SetWarning(bool warning);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    int FBorderWidth = 1;
    TBorderDirection FBorderDirection = bdUp;
    bool FWarning = false;
    QPalette FOwnPalette;  // while the warning shows
};
