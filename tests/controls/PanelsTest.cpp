#include <gtest/gtest.h>

#include <QCheckBox>
#include <QDialog>
#include <QLabel>
#include <QRadioButton>
#include <QVBoxLayout>

#include "controls/ApplicationLook.h"
#include "controls/Border.h"
#include "controls/ControlLook.h"
#include "controls/Gauge.h"
#include "controls/LbButton.h"
#include "controls/NumberBox.h"
#include "tests/controls/Window.h"
#include "tests/support/Support.h"

using namespace Qt::StringLiterals;

TEST(BorderTest, EdgesAreShadesOfThePanelColor) {
    const QColor panel(130, 127, 120);
    TBorder border;
    border.setPalette(QPalette(panel));
    border.SetBorderWidth(2);
    border.resize(20, 20);
    const auto colors = [&] {
        const QImage image = border.grab().toImage();
        return std::array{image.pixelColor(0, 10), image.pixelColor(19, 10), image.pixelColor(2, 10)};
    };
    const QColor light(167, 165, 160);
    const QColor dark(91, 88, 84);
    EXPECT_EQ(colors(), (std::array{light, dark, panel}));
    border.SetBorderDirection(bdDown);
    EXPECT_EQ(colors(), (std::array{dark, light, panel}));
}

TEST(BorderTest, LabelsHaveWarningColorsOnlyDuringAWarning) {
    TBorder border;
    border.setPalette(PanelPalette());
    const QLabel label(&border);
    const auto text = [&] { return label.palette().color(QPalette::WindowText); };
    const QColor own = text();
    border.SetWarning(true);
    EXPECT_EQ(text(), PanelPalette().color(QPalette::BrightText));
    EXPECT_TRUE(border.Warning());
    border.SetWarning(false);
    EXPECT_EQ(text(), own);
}

TEST(ApplicationLookTest, UncheckedBoxesHaveAVisibleFrame) {
    SetApplicationLook();
    for (QAbstractButton* const choice : std::initializer_list<QAbstractButton*>{new QRadioButton, new QCheckBox}) {
        const std::unique_ptr<QAbstractButton> owner(choice);
        const QImage image = choice->grab().toImage();
        int bright = 0;
        for (int y = 0; y < image.height(); ++y)
            for (int x = 0; x < image.width(); ++x) bright += image.pixelColor(x, y).lightness() > 130;
        EXPECT_GE(bright, 20) << choice->metaObject()->className() << " must have a visible frame";
    }
}

TEST(GaugeTest, PercentageStaysBetween0And100) {
    TGauge gauge;
    gauge.SetMaximum(0);
    gauge.SetPosition(5);
    EXPECT_EQ(gauge.Percent(), 100);
    gauge.SetMaximum(2'000'000'000);
    EXPECT_EQ(gauge.accessibleName(), QStringLiteral("0 %")) << "screen readers must get the displayed percentage";
    gauge.SetPosition(1'999'999'999);
    EXPECT_EQ(gauge.Percent(), 99);
}

TEST(NumberBoxTest, RestoresTheLastValidNumber) {
    TNumberBox box(nullptr, TQuantity::Decibels);
    const struct {
        const char16_t *Kept, *Typed, *Shown;
        double Value;
    } cases[] = {{u"12", u"1,5", u"1,5", 1.5},
                 {u"12", u"abc", u"12", 12},
                 {u"12", u"−3 dB", u"−3 dB", 3},
                 {u"", u"abc", u"", 0}};
    for (const auto& c : cases) {
        box.SetText(QString::fromUtf16(c.Kept));
        box.setText(QString::fromUtf16(c.Typed));
        EXPECT_EQ(ReadNumberEdit(box, true, false), c.Value);
        EXPECT_EQ(box.text(), QString::fromUtf16(c.Shown));
    }
}

TEST(NumberBoxTest, EnterMovesOnAndEscapeUndoes) {
    QDialog form;
    auto* const layout = new QVBoxLayout(&form);
    auto* const first = new TNumberBox;
    auto* const second = new TNumberBox;
    auto* const ok = new TLbButton(u"Ok"_s);
    int clicks = 0;
    ok->OnClick.Set([&] { ++clicks; });
    auto* const name = new QLineEdit;
    for (QWidget* widget : std::initializer_list<QWidget*>{first, second, ok, name}) layout->addWidget(widget);
    InstallFormKeys(form);
    first->SetText(u"12"_s);
    form.show();
    form.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&form));
    first->setFocus();

    TTestWindow::Type("34");
    TTestWindow::Press(Qt::Key_Escape);
    EXPECT_EQ(first->text(), u"12"_s);
    EXPECT_FALSE(first->isModified());
    first->setText(u"34"_s);
    first->setModified(true);
    TTestWindow::Press(Qt::Key_Return);
    EXPECT_TRUE(second->hasFocus());
    first->setFocus();
    TTestWindow::Type("5");
    TTestWindow::Press(Qt::Key_Escape);
    EXPECT_EQ(first->text(), u"34"_s) << "the last number with which the user has left the box";
    EXPECT_TRUE(first->isModified()) << "the form must read this number";
    second->setFocus();
    TTestWindow::Press(Qt::Key_Return);
    EXPECT_TRUE(ok->hasFocus());
    TTestWindow::Press(Qt::Key_Escape);
    EXPECT_TRUE(form.isVisible());
    name->setFocus();
    TTestWindow::Press(Qt::Key_Return);
    EXPECT_EQ(clicks, 0);
    ok->setFocus();
    TTestWindow::Press(Qt::Key_Return);
    EXPECT_EQ(clicks, 1);
}
