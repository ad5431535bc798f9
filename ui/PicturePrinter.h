#pragma once

#include <QCoroTask>
#include <QImage>
#include <QPageLayout>
#include <QRectF>
#include <optional>

#include "foundation/Event.h"
#include "ui/SystemPrinter.h"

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

// What is set up for a print.
struct TPageSetup {
    QString Printer;  // the standard one when empty
    QString File;     // a PDF file instead, when not empty
    QPageSize Paper;  // the printer's own when invalid
    int Copies = 1;
    QPageLayout::Orientation Orientation = QPageLayout::Portrait;
    TPageMargins Margins;
};

// The printer as people set it up while the program runs. What the print system tells of it comes later than it is
// asked for, or never.
class TPicturePrinter {
public:
    TPageSetup Setup;
    int PreviewScale = 3;  // the choice in the preview

    // Asks for the printers, and for what there is to know of this one or, without a name, of the standard one.
    void Ask(const QString& name);
    TEvent<> OnAnswer;
    // The last answer; none before the first.
    const std::optional<TPrinterFacts>& Facts() const noexcept { return FFacts; }

    // What stands for the printer of a setup: its name, that of the file, or why there is none.
    QString Describe(const TPageSetup& setup) const;
    // The page in millimetres, as it lies.
    QSizeF PageSize() const;
    // Prints a picture on one page while everything else goes on, and returns the name of the printer or file that has
    // it. What is set up meanwhile is for the next one. Throws TFileError when nothing was printed.
    QCoro::Task<QString> Print(QImage picture);

private:
    QCoro::Task<> Find(QString name);
    QPageSize Paper() const;

    std::optional<TPrinterFacts> FFacts;
    int FQuestion = 0;
};
