#include "display/ViewProperties.h"

#include <gtest/gtest.h>

#include <QFile>
#include <QFontMetricsF>

#include "foundation/FastIni.h"
#include "foundation/Files.h"

namespace {

const QString Section = QStringLiteral("ViewProperties");

struct TViewPropertiesTest : testing::Test {
    TViewPropertiesTest() { QFile::remove(File); }
    QString File = DataFolder(u"System") + QStringLiteral("Setup.dat");
};

TEST_F(TViewPropertiesTest, SettersLimitStoreAndTellOfChangesOnly) {
    TViewProperties properties;
    int changes = 0;
    const TListener onChange = properties.OnChange.Listen([&changes] { ++changes; });
    properties.SetFontSize(2);
    EXPECT_EQ(properties.FontSize(), 8);
    properties.SetFontSize(30);
    EXPECT_EQ(properties.FontSize(), 24);
    EXPECT_EQ(changes, 2);
    properties.SetGridColor(properties.GridColor());
    EXPECT_EQ(changes, 2);

    properties.SetMarkerColor(0, 0x3264C8);
    EXPECT_EQ(properties.MarkerAuxColor(0), 0x214386u);
    properties.SetInverseColor(true);
    EXPECT_EQ(properties.BackgroundColor(), 0xFFFFFFu);
    EXPECT_EQ(properties.MainColor(0), 0x800080u);
    const TChartLook before = properties.Look();
    properties.SetMainColor(8, 0);
    EXPECT_EQ(properties.Look(), before);
}

TEST_F(TViewPropertiesTest, SettingsComeBackFromTheFileWithinTheirLimits) {
    {
        TViewProperties properties;
        const int left = properties.Left;
        properties.SetMainColor(3, 0x123456);
        properties.SetDataWidth(2.5);
        properties.SetEnableUpdate(false);
        properties.UndegroundColor = 0x101010;
        properties.Save();
        const TViewProperties again;
        EXPECT_EQ(again.Look(), properties.Look());
        EXPECT_TRUE(again.EnableUpdate()) << "a display that a script switched off shows again";
        EXPECT_EQ(again.Left, left);
    }
    TFastIni ini(File);
    ini.EraseSection(Section);
    ini.WriteString(Section, QStringLiteral("FontSize"), QStringLiteral("99"));
    ini.WriteString(Section, QStringLiteral("DataWidth"), QStringLiteral("nan"));
    ini.WriteString(Section, QStringLiteral("Left"), QStringLiteral("100000"));
    ini.WriteString(QStringLiteral("Other"), QStringLiteral("Key"), QStringLiteral("kept"));
    ini.UpdateFile();
    TViewProperties properties;
    EXPECT_EQ(properties.FontSize(), 24);
    EXPECT_EQ(properties.DataWidth(), 1);
    EXPECT_LT(properties.Left, 10000);
    ini.WriteInteger(Section, QStringLiteral("Left"), 500);
    ini.WriteInteger(Section, QStringLiteral("Width"), -400);
    ini.UpdateFile();
    EXPECT_GT(TViewProperties().Width, 0);

    properties.ResetDefaults();
    properties.Save();
    const TFastIni saved(File);
    EXPECT_FALSE(saved.SectionExists(Section));
    EXPECT_TRUE(saved.ValueExists(QStringLiteral("Other"), QStringLiteral("Key")));
}

TEST_F(TViewPropertiesTest, ScreenshotsHaveColorsOfTheirOwn) {
    TViewProperties properties;
    const TChartLook screen = properties.Look();
    EXPECT_EQ(properties.PrintLook(0, false), screen);
    EXPECT_EQ(properties.PrintLook(0, true).Background, 0xFFFFFFu);
    EXPECT_EQ(properties.PrintLook(0, true).Main[0], 0x800080u);
    EXPECT_EQ(properties.PrintLook(1, false).Main[0], 0xA9A9A9u);
    EXPECT_EQ(properties.PrintLook(2, true).Background, 0xFFFFFFu);
    EXPECT_EQ(properties.PrintLook(2, true).Main[5], 0u);
    EXPECT_EQ(properties.Look(), screen);
    properties.SetInverseColor(true);
    EXPECT_EQ(properties.PrintLook(0, true).Background, 0u);
    EXPECT_EQ(properties.PrintLook(0, true).Main[0], 0x7FFF7Fu);
    EXPECT_EQ(properties.PrintLook(0, false), properties.Look());
}

TEST(ChartLook, CharactersFormColumnsAtEverySize) {
    TChartLook look;
    for (look.FontSize = 8; look.FontSize <= 24; ++look.FontSize) {
        const QString text = QStringLiteral("-12.345° Ж 12345678");
        ASSERT_EQ(text.size(), 19);
        EXPECT_NEAR(QFontMetricsF(look.ChartFont()).horizontalAdvance(text), 19 * look.CharWidth(), 0.1)
            << look.FontSize << " points";
    }
}

}  // namespace
