#pragma once

#include <QCoroTask>
#include <QDialog>
#include <QImage>

class QLabel;
class QPrintPreviewWidget;
class QPushButton;
class TPicturePrinter;

// "Print Preview": a picture on its page, at a chosen scale, to print or to copy.
class TPreviewer : public QDialog {
public:
    TPreviewer(QWidget* owner, TPicturePrinter& printer, const QImage& picture);

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void Scale(int index);
    QImage PictureForScreen() const;
    QCoro::Task<> Print();

    TPicturePrinter& FPrinter;
    QImage FPicture;
    QPrintPreviewWidget* pbPage;
    QPushButton* btPrint;
    QLabel* lbDone;  // what has been printed where
};
