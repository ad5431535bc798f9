#include "controls/EmiStringGrid.h"

#include <gtest/gtest.h>

#include <QAccessible>
#include <QElapsedTimer>
#include <QLineEdit>
#include <QScrollBar>

#include "controls/InplacedEdit.h"
#include "tests/controls/Window.h"
#include "tests/support/Support.h"

using namespace Qt::StringLiterals;

namespace {

class EmiStringGridTest : public testing::Test {
protected:
    EmiStringGridTest() {
        Grid.resize(400, 200);
        Grid.SetRowCount(4);
        Grid.show();
        Grid.OnClick.Set([this] { Log(u"click"_s); });
        Grid.OnDblClick.Set([this] { Log(u"double"_s); });
        Grid.OnKeyPress.Set([this](QChar key) { Log(u"key%1"_s.arg(key.unicode())); });
    }
    void Log(const QString& event) {
        Events << event + u' ' + QString::number(Grid.Col()) + QString::number(Grid.Row());
    }
    QString TakeEvents() { return std::exchange(Events, {}).join(u','); }
    QPoint Center(int column, int row) const {
        return Grid.viewport()->mapFrom(&Grid, Grid.CellRect(column, row).center());
    }
    void Click(int column, int row) { QTest::mouseClick(Grid.viewport(), Qt::LeftButton, {}, Center(column, row)); }
    TInplacedEdit* OpenEditor(double value) {
        TValueEntry entry;
        entry.OnGetValue = [value] { return value; };
        entry.OnSetValue = [this](double x) { Applied.push_back(x); };
        return new TInplacedEdit(&Grid, Grid.CellRect(Grid.Col(), Grid.Row()), entry, Qt::white);
    }

    TTestWindow Window;
    TEmiStringGrid Grid{&Window};
    QStringList Events;
    std::vector<double> Applied;
};

}  // namespace

TEST_F(EmiStringGridTest, ReportsClicksAndKeysOnDataCells) {
    Click(2, 2);
    Click(2, 2);
    EXPECT_EQ(TakeEvents(), u"click 22,click 22"_s);
    Click(3, 1);
    QTest::mouseDClick(Grid.viewport(), Qt::LeftButton, {}, Center(3, 1));
    QTest::mouseRelease(Grid.viewport(), Qt::LeftButton, {}, Center(3, 1));
    EXPECT_EQ(TakeEvents(), u"click 31,double 31"_s);
    QTest::mouseClick(&Grid, Qt::LeftButton, {}, Grid.CellRect(1, 0).center());
    EXPECT_EQ(TakeEvents(), QString());

    for (int i = 0; i < 3; ++i) TTestWindow::Press(Qt::Key_Down);
    EXPECT_EQ(TakeEvents(), u"click 32,click 33"_s);
    TTestWindow::Type("aB5 ");
    TTestWindow::Press(Qt::Key_Enter);
    EXPECT_EQ(TakeEvents(), u"key97 33,key66 33,key53 33,key32 33,key13 33"_s);
}

TEST_F(EmiStringGridTest, EditorStartsWithTheTypedCharacter) {
    for (const auto& [typed, shown] : {std::pair{'7', u"7"_s}, {'-', u"10"_s}, {',', u"."_s}, {'x', u"x"_s}}) {
        Grid.setFocus();
        Grid.OnKeyPress.Set([this](QChar) { OpenEditor(-10); });
        QTest::keyClick(&Grid, typed);
        auto* const line = qobject_cast<QLineEdit*>(QApplication::focusWidget());
        ASSERT_NE(line, nullptr);
        EXPECT_EQ(line->text(), shown);
    }
}

TEST_F(EmiStringGridTest, EditorStaysOnItsCellUntilTheRowCountChanges) {
    Grid.SetRowCount(100);
    Grid.SetCurrentCell(1, 3);
    const QPointer<TInplacedEdit> editor = OpenEditor(5);
    const auto place = [&] { return QRect(editor->mapTo(&Grid, QPoint()), editor->size()); };
    EXPECT_EQ(place(), Grid.CellRect(1, 3));
    Grid.verticalScrollBar()->setValue(2);
    EXPECT_EQ(place(), Grid.CellRect(1, 3));
    Grid.SetCells(1, 3, u"new"_s);
    EXPECT_TRUE(editor->isVisible());
    TTestWindow::Type("7");
    EXPECT_EQ(place(), Grid.CellRect(1, 3));
    Grid.SetRowCount(99);
    EXPECT_FALSE(editor->isVisible());
    EXPECT_EQ(Applied.size(), 0u);
    Grid.setFocus();
    TTestWindow::Type("5");
    TTestWindow::Press(Qt::Key_Return);
    EXPECT_EQ(TakeEvents(), QString()) << "other cells must not get the rest of the input";
}

TEST_F(EmiStringGridTest, KeepsTheCurrentCellWithinTheTable) {
    EXPECT_EQ(Grid.Row(), 1);
    EXPECT_EQ(Grid.Col(), 1);
    Grid.SetCurrentCell(4, 3);
    Grid.SetRowCount(3);
    Grid.SetColCount(9);
    EXPECT_EQ(Grid.Row(), 2);
    EXPECT_EQ(Grid.Col(), 4);
    Grid.SetRowCount(0);
    EXPECT_EQ(Grid.RowCount(), 2);
    EXPECT_EQ(Grid.Row(), 1);
    Grid.SetFixedCols(0);
    EXPECT_EQ(Grid.Col(), 0);
    EXPECT_EQ(Grid.CellRect(0, 0).topLeft(), QPoint(0, 0));
}

TEST_F(EmiStringGridTest, ScreenReadersReadCheckMarksAsYesAndNo) {
    Grid.SetCells(1, 1, u"_checkbox_checked_"_s);
    Grid.SetCells(2, 1, u"_radiobutton_"_s);
    QAccessibleTableInterface* const table = QAccessible::queryAccessibleInterface(&Grid)->tableInterface();
    EXPECT_EQ(table->cellAt(0, 0)->text(QAccessible::Name), u"Yes"_s);
    EXPECT_EQ(table->cellAt(0, 1)->text(QAccessible::Name), u"No"_s);
}

TEST_F(EmiStringGridTest, AsksOnlyForVisibleTexts) {
    int asked = 0;
    Grid.SetOnGetText([&](int column, int row) {
        ++asked;
        return QString::number(row * 10 + column);
    });
    Grid.SetRowCount(1'000'001);
    Grid.SetCurrentCell(1, 1'000'000);
    Grid.grab();
    EXPECT_LT(asked, 500);
    EXPECT_EQ(Grid.Cells(1, 1'000'000), u"10000001"_s);
}
