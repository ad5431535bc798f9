#pragma once

#include <QDialog>

class QLabel;
class QRadioButton;
class QSpinBox;
class TPicturePrinter;

// Asks for the printer, the orientation of its paper and the margins. Nothing changes before "Apply", and Cancel also
// takes back the choice of the printer.
class TPageSetupFrm : public QDialog {
public:
    TPageSetupFrm(QWidget* owner, TPicturePrinter& printer);

private:
    void Update();
    void Apply();

    TPicturePrinter& FPrinter;
    QRadioButton* rbPortrait;
    QRadioButton* rbLandscape;
    QSpinBox* edLeftMargin;
    QSpinBox* edTopMargin;
    QSpinBox* edRightMargin;
    QSpinBox* edBottomMargin;
    QLabel* stPrinterName;
};

// Lets a person choose the printer, or a PDF file. `action` stands on the button that ends the dialog. False when
// cancelled.
bool AskPrinter(QWidget* owner, TPicturePrinter& printer, const QString& action);
