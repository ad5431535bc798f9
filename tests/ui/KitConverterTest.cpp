#include <gtest/gtest.h>

#include <QApplication>
#include <QComboBox>
#include <QMessageBox>
#include <QPushButton>
#include <QTimer>

#include "foundation/FastIni.h"
#include "model/CalKitConverter.h"
#include "ui/KitConverterFrm.h"

using namespace Qt::StringLiterals;

namespace {

TEST(KitConverter, ImportsTheStandardsThatTheUserSelects) {
    TFastIni ini;
    ini.WriteString(u"CalKit"_s, u"Label"_s, u"Theirs"_s);
    for (const int i : {0, 1}) {
        ini.WriteInteger(u"CalKit"_s, u"Open[%1]"_s.arg(i), i + 1);
        ini.WriteString(u"STD0%1"_s.arg(i + 1), u"Label"_s, u"Open %1"_s.arg(i + 1));
    }
    TCalKitConverter converter(ini);

    QString button;
    QTimer person;
    QObject::connect(&person, &QTimer::timeout, [&] {
        if (auto* const box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget())) {
            EXPECT_TRUE(box->text().contains(u"Non-standard file format"_s));
            box->button(QMessageBox::Ok)->click();
        } else if (auto* const form = QApplication::activeModalWidget()) {
            auto* const open = form->findChild<QComboBox*>(u"cbOpenStd"_s);
            EXPECT_EQ(open->currentText(), u"Open 1");
            EXPECT_FALSE(form->findChild<QComboBox*>(u"cbLoadStd"_s)->isEnabled());
            open->setCurrentIndex(1);
            form->findChild<QPushButton*>(button)->click();
        }
    });
    person.start(1);
    button = u"btCancel"_s;
    EXPECT_FALSE(AskKitStandards(nullptr, QFont(), converter));
    converter.Choices[1].Selected = 0;
    button = u"btApply"_s;
    EXPECT_TRUE(AskKitStandards(nullptr, QFont(), converter));
    EXPECT_EQ(converter.Content()->Standards[1]->Name, u"Open 2");
}

}  // namespace
