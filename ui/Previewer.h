#pragma once

#include <QCoroTask>
#include <QDialog>
#include <QImage>

#include "foundation/Event.h"

class QLabel;
class QPushButton;
class QScrollArea;
class TPicturePrinter;
struct TMainModule;

// "Print Preview": a picture on its page, at a chosen scale, to print or to copy.
class TPreviewer : public QDialog {
public:
    TPreviewer(TMainModule& main, const QImage& picture);

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void ShowPage();
    double DotsPerMillimetre(QSizeF page) const;
    QCoro::Task<> Print();

    TMainModule& FMain;
    TPicturePrinter& FPrinter;
    QImage FPicture;
    QScrollArea* sbxMain;
    QLabel* pbPage;
    QPushButton* btPrint;
    QLabel* lbDone;  // what has been printed where
    TListener FOnAnswer;
};
