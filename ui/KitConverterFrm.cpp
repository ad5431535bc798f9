#include "ui/KitConverterFrm.h"

#include <QComboBox>
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QLabel>
#include <QPushButton>

#include "controls/MessageBoxes.h"
#include "foundation/Errors.h"
#include "foundation/Translate.h"
#include "model/CalKitConverter.h"

using namespace Qt::StringLiterals;

TKitConverterFrm::TKitConverterFrm(QWidget* owner, const QFont& font, TCalKitConverter& converter) : QDialog(owner) {
    setWindowTitle(TranslateText(u"CalKit Converter"_s));
    setFont(font);
    auto* const layout = new QGridLayout(this);
    layout->addWidget(new QLabel(u"PELDO Std"_s), 0, 0);
    layout->addWidget(new QLabel(u"Mirka2 Std"_s), 0, 1);
    const struct {
        TKitStandard Standard;
        QString Name;
    } rows[] = {{TKitStandard::Open, u"Open"_s},
                {TKitStandard::Short, u"Short"_s},
                {TKitStandard::Load, u"Load"_s},
                {TKitStandard::Thru, u"Thru"_s}};
    for (const auto& [standard, name] : rows) {
        TCalKitConverter::TChoice& choice = converter.Choices[static_cast<size_t>(standard)];
        auto* const box = new QComboBox;
        box->setObjectName(u"cb%1Std"_s.arg(name));
        for (const TCalStdValues* candidate : choice.Candidates) box->addItem(candidate->Name);
        box->setEnabled(!choice.Candidates.empty());
        connect(box, &QComboBox::currentIndexChanged, this,
                Guarded([&choice](int index) { choice.Selected = static_cast<size_t>(index); }));
        auto* const label = new QLabel(TranslateText(name));
        label->setBuddy(box);
        box->setAccessibleName(label->text());
        const int row = layout->rowCount();
        layout->addWidget(label, row, 0);
        layout->addWidget(box, row, 1);
    }
    auto* const buttons = new QDialogButtonBox;
    buttons->addButton(TranslateText(u"Cancel"_s), QDialogButtonBox::RejectRole)->setObjectName(u"btCancel"_s);
    buttons->addButton(TranslateText(u"Ok"_s), QDialogButtonBox::AcceptRole)->setObjectName(u"btApply"_s);
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    layout->addWidget(buttons, layout->rowCount(), 0, 1, 2);
}

bool AskKitStandards(QWidget* owner, const QFont& font, TCalKitConverter& converter) {
    const QString lines[] = {TranslateText(u"Non-standard file format (Mirka2 or Mirka4)."_s),
                             TranslateText(u"An attempt will be made to import data"_s),
                             TranslateText(u"for classes \"Open\", \"Short\", \"Load\", \"Thru\"."_s)};
    AskUser({.Text = lines[0] + u'\n' + lines[1] + u'\n' + lines[2],
             .Caption = TranslateText(u"Warning"_s),
             .Icon = QMessageBox::Warning});
    return TKitConverterFrm(owner, font, converter).exec() == QDialog::Accepted;
}
