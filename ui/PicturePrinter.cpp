#include "ui/PicturePrinter.h"

#include <QBuffer>
#include <QPainter>
#include <QPdfWriter>
#include <QPrintEngine>
#include <QPrinterInfo>
#include <algorithm>

#include "foundation/Errors.h"
#include "foundation/Files.h"
#include "foundation/Translate.h"
#include "foundation/Waits.h"
#include "ui/SystemPrinter.h"

using namespace Qt::StringLiterals;

namespace {

// What two margins leave of a length. Printable strips thinner than 10 mm are of no use.
double Between(double first, double second, double length) {
    return std::max(length - first - second, std::min(10.0, length));
}

// Where Qt's print dialog keeps what only the print system understands.
constexpr auto PrintSystemOptions = QPrintEngine::PrintEnginePropertyKey(0xfe00);

// `place` is in millimetres.
void DrawPicture(QPainter& painter, const QImage& picture, const QRectF& place) {
    const double x = painter.device()->logicalDpiX() / MillimetresPerInch;
    const double y = painter.device()->logicalDpiY() / MillimetresPerInch;
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawImage(QRectF(place.x() * x, place.y() * y, place.width() * x, place.height() * y), picture);
}

QByteArray PageAsPdf(const QImage& picture, const QPageLayout& layout, const TPageMargins& margins) {
    QBuffer file;
    file.open(QIODevice::WriteOnly);
    QPdfWriter page(&file);
    page.setTitle(u"PELDO"_s);
    page.setCreator(u"PELDO"_s);
    page.setPageLayout(layout);
    QPainter painter(&page);
    const QSizeF paper = layout.fullRect(QPageLayout::Millimeter).size();
    DrawPicture(painter, picture, PicturePlace(paper, margins, picture.size()));
    painter.end();
    return file.data();
}

}  // namespace

QRectF PicturePlace(QSizeF page, const TPageMargins& margins, QSize picture) {
    const QSizeF room(Between(margins.Left, margins.Right, page.width()),
                      Between(margins.Top, margins.Bottom, page.height()));
    const QPointF corner(std::min<double>(margins.Left, page.width() - room.width()),
                         std::min<double>(margins.Top, page.height() - room.height()));
    return {corner, QSizeF(picture).scaled(room, Qt::KeepAspectRatio)};
}

TPicturePrinter::TPicturePrinter() : Device(QPrinter::HighResolution) {
    Device.setFullPage(true);
    Device.setDocName(u"PELDO"_s);
    Device.setCreator(u"PELDO"_s);
}

bool TPicturePrinter::IsReady() {
    if (!Device.outputFileName().isEmpty() || !Device.printerName().isEmpty()) return true;
    const QString name = QPrinterInfo::defaultPrinterName();
    if (name.isEmpty()) return false;
    Device.setOutputFormat(QPrinter::NativeFormat);
    Device.setPrinterName(name);
    return true;
}

QRectF TPicturePrinter::PaperPlace(QSize picture) const {
    return PicturePlace(Device.paperRect(QPrinter::Millimeter).size(), Margins, picture);
}

void TPicturePrinter::Paint(QPainter& painter, const QImage& picture) const {
    DrawPicture(painter, picture, PaperPlace(picture.size()));
}

QCoro::Task<QString> TPicturePrinter::Print(QImage picture) {
    TPageSetup setup{.Printer = Device.printerName(),
                     .File = Device.outputFileName(),
                     .Paper = Device.pageLayout().pageSize(),
                     .Orientation = Device.pageLayout().orientation(),
                     .Margins = Margins,
                     .Grey = Device.colorMode() == QPrinter::GrayScale,
                     .Options = Device.printEngine()->property(PrintSystemOptions).toStringList()};
    if (Device.copyCount() > 1) setup.Options << u"copies"_s << QString::number(Device.copyCount());
    // The next one goes to the printer again, or asks for another name: it must not replace this one.
    if (!setup.File.isEmpty()) Device.setOutputFileName({});
    return PrintPicture(std::move(picture), std::move(setup));
}

QCoro::Task<QString> PrintPicture(QImage picture, TPageSetup setup) {
    if (setup.Grey) picture.convertTo(QImage::Format_Grayscale8);
    const auto print = [=]() -> TPrintResult {
        const auto paint = [&](const QPageSize& paper) {
            return PageAsPdf(picture, QPageLayout(paper, setup.Orientation, {}), setup.Margins);
        };
        if (setup.File.isEmpty()) return SendToPrinter({setup.Printer, setup.Paper, setup.Options, paint});
        WriteWholeFile(setup.File, paint(setup.Paper));
        return {setup.File, {}};
    };
    const TPrintResult result = co_await RunInThread(print);
    if (result.Printer.isEmpty()) throw TFileError(TranslateText(u"There is no printer"_s));
    if (!result.Failure.isEmpty())
        throw TFileError(TranslateText(u"The printer does not work:"_s) + u' ' + result.Printer + u'\n' +
                         result.Failure);
    co_return result.Printer;
}
