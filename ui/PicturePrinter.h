#pragma once

#include <QCoroTask>
#include <QImage>
#include <QPageLayout>
#include <QPrinter>
#include <QRectF>
#include <QStringList>

constexpr double MillimetresPerInch = 25.4;

// Distances from the edges of the paper, in whole millimetres.
struct TPageMargins {
    int Left = 10;
    int Top = 10;
    int Right = 10;
    int Bottom = 10;
};

// Where a picture lies on a page, in millimetres: at the top left corner within the margins, as large as they allow.
// Margins that leave no room count as smaller ones.
QRectF PicturePlace(QSizeF page, const TPageMargins& margins, QSize picture);

// Prints one picture on one page. The printer, its paper and the margins stay as people set them up while the program
// runs. Making one asks the system for its printers, which takes a moment.
class TPicturePrinter {
public:
    TPicturePrinter();

    QPrinter Device;  // or a PDF file, for the next print only
    TPageMargins Margins;
    int PreviewScale = 3;  // the choice in the preview

    // Whether there is something to print on. Looks for a printer once more when there was none.
    bool IsReady();
    // Where on the paper a picture of this size goes, in millimetres.
    QRectF PaperPlace(QSize picture) const;
    // Draws the page on its preview.
    void Paint(QPainter& painter, const QImage& picture) const;
    // As PrintPicture. What is set up meanwhile is for the next one.
    QCoro::Task<QString> Print(QImage picture);
};

// What is set up for a print.
struct TPageSetup {
    QString Printer;  // the standard one when empty
    QString File;     // a PDF file instead, when not empty
    QPageSize Paper;  // the printer's own when invalid
    QPageLayout::Orientation Orientation = QPageLayout::Portrait;
    TPageMargins Margins;
    bool Grey = false;
    QStringList Options;  // see TPrintRequest
};

// Prints a picture on one page while everything else goes on, and returns the name of the printer or file that has it.
// Throws TFileError when nothing was printed.
QCoro::Task<QString> PrintPicture(QImage picture, TPageSetup setup = {});
