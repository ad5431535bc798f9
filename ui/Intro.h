#pragma once

#include <QWidget>

#include "foundation/Event.h"

struct TMainModule;

// The picture of the analyzer and the version of the program, over the main window while that starts. It goes by
// itself, and at once when somebody or something has to do with the window.
class TIntro : public QWidget {
public:
    // Nothing when the program shall start quietly, or when there is no picture.
    static void Show(TMainModule& main);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    TIntro(TMainModule& main, const QString& picture);

    TListener FSweepBegun, FSweepDone;
};
