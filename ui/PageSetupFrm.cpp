#include "ui/PageSetupFrm.h"

#include <QDialogButtonBox>
#include <QFileInfo>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QPrintDialog>
#include <QPushButton>
#include <QRadioButton>
#include <QSpinBox>
#include <cmath>

#include "foundation/Errors.h"
#include "foundation/Translate.h"
#include "ui/PicturePrinter.h"

using namespace Qt::StringLiterals;

namespace {

constexpr int LargestMargin = 500;

// The strip at the edge of the paper that the printer cannot reach, in whole millimetres.
int Unprintable(double margin) {
    return static_cast<int>(std::lround(margin));
}

}  // namespace

bool AskPrinter(QWidget* owner, TPicturePrinter& printer, const QString& action) {
    QPrintDialog dialog(&printer.Device, owner);
    // To suggest names of files it reads from all that it finds, which may wait for ever.
    for (QLineEdit* const edit : dialog.findChildren<QLineEdit*>()) edit->setCompleter(nullptr);
    if (auto* const buttons = dialog.findChild<QDialogButtonBox*>())
        if (QPushButton* const button = buttons->button(QDialogButtonBox::Ok)) button->setText(action);
    return dialog.exec() == QDialog::Accepted;
}

TPageSetupFrm::TPageSetupFrm(QWidget* owner, TPicturePrinter& printer) : QDialog(owner), FPrinter(printer) {
    setObjectName(u"PageSetupFrm"_s);
    setWindowTitle(TranslateText(u"Page Setup"_s));

    auto* const gbOrientation = new QGroupBox(TranslateText(u"Orientation"_s));
    rbPortrait = new QRadioButton(TranslateText(u"Portrait"_s));
    rbLandscape = new QRadioButton(TranslateText(u"Landscape"_s));
    auto* const orientations = new QVBoxLayout(gbOrientation);
    orientations->addWidget(rbPortrait);
    orientations->addWidget(rbLandscape);

    auto* const gbMargins = new QGroupBox(TranslateText(u"Margins (mm)"_s));
    auto* const margins = new QGridLayout(gbMargins);
    const auto addMargin = [&](const QString& caption, int value, int row, int column) {
        auto* const edit = new QSpinBox;
        edit->setMaximum(LargestMargin);
        edit->setValue(value);
        auto* const label = new QLabel(TranslateText(caption));
        label->setBuddy(edit);
        edit->setAccessibleName(label->text());
        margins->addWidget(label, row, column);
        margins->addWidget(edit, row, column + 1);
        return edit;
    };
    edLeftMargin = addMargin(u"Left:"_s, printer.Margins.Left, 0, 0);
    edTopMargin = addMargin(u"Top:"_s, printer.Margins.Top, 0, 2);
    edRightMargin = addMargin(u"Right:"_s, printer.Margins.Right, 1, 0);
    edBottomMargin = addMargin(u"Bottom:"_s, printer.Margins.Bottom, 1, 2);

    auto* const gbPrinter = new QGroupBox(TranslateText(u"Printer"_s));
    stPrinterName = new QLabel;
    stPrinterName->setWordWrap(true);
    auto* const btPrinter = new QPushButton(TranslateText(u"Setup..."_s));
    btPrinter->setAutoDefault(false);
    auto* const names = new QHBoxLayout(gbPrinter);
    names->addWidget(new QLabel(TranslateText(u"Name:"_s)));
    names->addWidget(stPrinterName, 1);
    names->addWidget(btPrinter);

    auto* const buttons = new QDialogButtonBox;
    QPushButton* const apply = buttons->addButton(TranslateText(u"Apply"_s), QDialogButtonBox::AcceptRole);
    QPushButton* const cancel = buttons->addButton(TranslateText(u"Cancel"_s), QDialogButtonBox::RejectRole);
    for (QPushButton* button : {apply, cancel}) button->setAutoDefault(false);

    auto* const layout = new QGridLayout(this);
    layout->addWidget(gbOrientation, 0, 0);
    layout->addWidget(gbMargins, 0, 1);
    layout->addWidget(gbPrinter, 1, 0, 1, 2);
    layout->addWidget(buttons, 2, 0, 1, 2);

    QPrinter& device = printer.Device;
    connect(btPrinter, &QPushButton::clicked, this, Guarded([this] {
                AskPrinter(this, FPrinter, TranslateText(u"Ok"_s));
                Update();
            }));
    connect(buttons, &QDialogButtonBox::accepted, this, Guarded([this] {
                Apply();
                accept();
            }));
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    connect(this, &QDialog::rejected, this,
            Guarded([&device, name = device.printerName(), format = device.outputFormat(),
                     file = device.outputFileName(), page = device.pageLayout()] {
                device.setOutputFormat(format);
                if (!name.isEmpty()) device.setPrinterName(name);
                device.setOutputFileName(file);
                device.setPageLayout(page);
            }));
    Update();
}

void TPageSetupFrm::Update() {
    const QPrinter& device = FPrinter.Device;
    QPageLayout page = device.pageLayout();
    page.setUnits(QPageLayout::Millimeter);
    (page.orientation() == QPageLayout::Portrait ? rbPortrait : rbLandscape)->setChecked(true);
    // Paper goes the same distance into the printer at either side.
    const QMarginsF edges = page.minimumMargins();
    for (QSpinBox* edit : {edLeftMargin, edRightMargin}) edit->setMinimum(Unprintable(edges.left()));
    for (QSpinBox* edit : {edTopMargin, edBottomMargin}) edit->setMinimum(Unprintable(edges.top()));
    const bool pdf = !device.outputFileName().isEmpty();
    const QString name = pdf ? QFileInfo(device.outputFileName()).fileName() : device.printerName();
    stPrinterName->setText(name.isEmpty() ? TranslateText(u"None"_s) : name);
}

void TPageSetupFrm::Apply() {
    FPrinter.Margins = {edLeftMargin->value(), edTopMargin->value(), edRightMargin->value(), edBottomMargin->value()};
    FPrinter.Device.setPageOrientation(rbPortrait->isChecked() ? QPageLayout::Portrait : QPageLayout::Landscape);
}
