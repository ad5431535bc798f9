#pragma once

#include <QDialog>

#include "foundation/Event.h"
#include "ui/PicturePrinter.h"

class QLabel;
class QRadioButton;
class QSpinBox;
struct TMainModule;

// Asks for the printer, the orientation of its paper and the margins. Nothing changes before "Apply".
class TPageSetupFrm : public QDialog {
public:
    TPageSetupFrm(QWidget* owner, TMainModule& main);

private:
    void ShowPrinter();
    void Apply();

    TPicturePrinter& FPrinter;
    TPageSetup FSetup;
    QRadioButton* rbPortrait;
    QRadioButton* rbLandscape;
    QSpinBox* edLeftMargin;
    QSpinBox* edTopMargin;
    QSpinBox* edRightMargin;
    QSpinBox* edBottomMargin;
    QLabel* stPrinterName;
    TListener FOnAnswer;
};
