#include "ui/Previewer.h"

#include <QAbstractScrollArea>
#include <QApplication>
#include <QClipboard>
#include <QComboBox>
#include <QFileInfo>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QPainter>
#include <QPointer>
#include <QPrintPreviewWidget>
#include <QPushButton>
#include <QScopeGuard>
#include <QScrollBar>
#include <QTimer>

#include "foundation/Errors.h"
#include "foundation/TextConversions.h"
#include "foundation/Translate.h"
#include "foundation/Waits.h"
#include "ui/PageSetupFrm.h"
#include "ui/PicturePrinter.h"

using namespace Qt::StringLiterals;

namespace {

constexpr int Percents[] = {200, 150, 100, 75, 50};
constexpr int PageWidth = std::size(Percents);  // the choices after them
constexpr int FullPage = PageWidth + 1;

}  // namespace

TPreviewer::TPreviewer(QWidget* owner, TPicturePrinter& printer, const QImage& picture)
    : QDialog(owner), FPrinter(printer), FPicture(picture) {
    setObjectName(u"Previewer"_s);
    setWindowTitle(TranslateText(u"Print Preview"_s));
    pbPage = new QPrintPreviewWidget(&printer.Device);
    connect(pbPage, &QPrintPreviewWidget::paintRequested, this, Guarded([this](QPrinter* page) {
                QPainter painter(page);
                FPrinter.Paint(painter, PictureForScreen());
            }));

    auto* const tools = new QHBoxLayout;
    const auto addButton = [&](const QString& caption, auto work) {
        auto* const button = new QPushButton(TranslateText(caption));
        button->setAutoDefault(false);
        tools->addWidget(button);
        connect(button, &QPushButton::clicked, this, Guarded(std::move(work)));
        return button;
    };
    btPrint = addButton(u"Print"_s, [this] { StartTask(Print()); });
    addButton(u"Page Setup"_s, [this] {
        TPageSetupFrm(this, FPrinter).exec();
        pbPage->updatePreview();
    });
    addButton(u"Copy to Clipboard"_s, [this] { QApplication::clipboard()->setImage(FPicture); });
    auto* const cbScale = new QComboBox;
    cbScale->setAccessibleName(TranslateText(u"Scale"_s));
    for (const int percent : Percents) cbScale->addItem(QString::number(percent) + u'%');
    cbScale->addItems({TranslateText(u"Page Width"_s), TranslateText(u"Full Page"_s)});
    cbScale->setCurrentIndex(printer.PreviewScale);
    connect(cbScale, &QComboBox::currentIndexChanged, this, Guarded([this](int index) { Scale(index); }));
    tools->addWidget(cbScale);
    lbDone = new QLabel;
    lbDone->setTextFormat(Qt::PlainText);
    tools->addWidget(lbDone, 1);
    addButton(u"Close"_s, [this] { close(); });

    auto* const layout = new QVBoxLayout(this);
    layout->addLayout(tools);
    layout->addWidget(pbPage, 1);
    Scale(printer.PreviewScale);
    pbPage->setFocus();
}

void TPreviewer::Scale(int index) {
    FPrinter.PreviewScale = index;
    if (index == PageWidth)
        pbPage->fitToWidth();
    else if (index == FullPage)
        pbPage->fitInView();
    else if (index >= 0)
        pbPage->setZoomFactor(Percents[index] / 100.0);
    pbPage->updatePreview();
}

// Drawn much smaller than it is, it would lose thin lines, and minus signs with them.
QImage TPreviewer::PictureForScreen() const {
    const double inches = FPrinter.PaperPlace(FPicture.size()).width() / MillimetresPerInch;
    const int width = RoundToInt(inches * logicalDpiX() * pbPage->zoomFactor() * devicePixelRatio());
    return width > 0 && width < FPicture.width() ? FPicture.scaledToWidth(width, Qt::SmoothTransformation) : FPicture;
}

void TPreviewer::resizeEvent(QResizeEvent* event) {
    QDialog::resizeEvent(event);
    // The page is fitted to the window after this.
    if (FPrinter.PreviewScale >= PageWidth) QTimer::singleShot(0, pbPage, &QPrintPreviewWidget::updatePreview);
}

QCoro::Task<> TPreviewer::Print() {
    if (!FPrinter.IsReady() && !AskPrinter(this, FPrinter, TranslateText(u"Print"_s))) co_return;
    const QPointer<TPreviewer> self(this);
    const bool pdf = !FPrinter.Device.outputFileName().isEmpty();
    lbDone->clear();
    btPrint->setEnabled(false);
    const auto enable = qScopeGuard([&] {
        if (self) btPrint->setEnabled(true);
    });
    const QString place = co_await FPrinter.Print(FPicture);
    if (!self) co_return;
    lbDone->setText(pdf ? TranslateText(u"Saved as"_s) + u' ' + QFileInfo(place).fileName()
                        : TranslateText(u"Sent to"_s) + u' ' + place);
}

// Arrows and the page keys scroll the page by themselves.
void TPreviewer::keyPressEvent(QKeyEvent* event) {
    const auto* const view = pbPage->findChild<QAbstractScrollArea*>();
    const bool start = event->key() == Qt::Key_Home, end = event->key() == Qt::Key_End;
    if (!view || !(start || end)) return QDialog::keyPressEvent(event);
    for (QScrollBar* bar : {view->horizontalScrollBar(), view->verticalScrollBar()}) {
        bar->setValue(start ? bar->minimum() : bar->maximum());
        if (!event->modifiers().testFlag(Qt::ControlModifier)) break;
    }
}
