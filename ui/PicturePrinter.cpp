#include "ui/PicturePrinter.h"

#include <QBuffer>
#include <QPainter>
#include <QPdfWriter>
#include <QPrinterInfo>
#include <QScopeGuard>
#include <algorithm>

#include "foundation/Errors.h"
#include "foundation/Files.h"
#include "foundation/Translate.h"

using namespace Qt::StringLiterals;

namespace {

// What two margins leave of a length. Printable strips thinner than 10 mm are of no use.
double Between(double first, double second, double length) {
    return std::max(length - first - second, std::min(10.0, length));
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
    const QRectF place = PaperPlace(picture.size());
    const double x = painter.device()->logicalDpiX() / MillimetresPerInch;
    const double y = painter.device()->logicalDpiY() / MillimetresPerInch;
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawImage(QRectF(place.x() * x, place.y() * y, place.width() * x, place.height() * y), picture);
}

void TPicturePrinter::Print(const QImage& picture) {
    if (!IsReady()) throw TFileError(TranslateText(u"There is no printer"_s));
    if (!Device.outputFileName().isEmpty()) {
        // The next one goes to the printer again, or asks for another name: it must not replace this one.
        const auto restore = qScopeGuard([this] { Device.setOutputFileName({}); });
        return WritePdf(picture);
    }
    // Only this tells whether the printer takes anything.
    QPainter painter;
    if (!painter.begin(&Device))
        throw TFileError(TranslateText(u"The printer does not work:"_s) + u' ' + Device.printerName());
    Paint(painter, picture);
    painter.end();
}

// A full disk goes unnoticed when the printer writes the file itself.
void TPicturePrinter::WritePdf(const QImage& picture) const {
    QBuffer file;
    file.open(QIODevice::WriteOnly);
    QPdfWriter page(&file);
    page.setTitle(Device.docName());
    page.setCreator(Device.creator());
    page.setResolution(Device.resolution());
    page.setPageLayout(Device.pageLayout());
    QPainter painter(&page);
    Paint(painter, picture);
    painter.end();
    WriteWholeFile(Device.outputFileName(), file.data());
}
