#include "display/ChartLook.h"

#include <gtest/gtest.h>

#include <QFontMetricsF>

#include "program/ViewProperties.h"

namespace {

TEST(ChartLook, ScreenshotsUseTheSelectedColors) {
    TViewProperties properties;
    const TChartLook screen = ScreenLook(properties);
    EXPECT_EQ(PrintLook(properties, 0, false), screen);
    EXPECT_EQ(PrintLook(properties, 0, true).Background, 0xFFFFFFu);
    EXPECT_EQ(PrintLook(properties, 0, true).Main[0], 0x800080u);
    EXPECT_EQ(PrintLook(properties, 1, false).Main[0], 0xA9A9A9u);
    EXPECT_EQ(PrintLook(properties, 2, true).Background, 0xFFFFFFu);
    EXPECT_EQ(PrintLook(properties, 2, true).Main[5], 0u);
    EXPECT_EQ(ScreenLook(properties), screen);
    properties.SetInverseColor(true);
    EXPECT_EQ(PrintLook(properties, 0, true).Background, 0u);
    EXPECT_EQ(PrintLook(properties, 0, true).Main[0], 0x7FFF7Fu);
    EXPECT_EQ(PrintLook(properties, 0, false), ScreenLook(properties));
}

TEST(ChartLook, CharactersHaveTheSameWidthAtEverySize) {
    TChartLook look;
    for (look.FontSize = 8; look.FontSize <= 24; ++look.FontSize) {
        const QString text = QStringLiteral("-12.345° Ж 12345678");
        ASSERT_EQ(text.size(), 19);
        EXPECT_NEAR(QFontMetricsF(look.ChartFont()).horizontalAdvance(text), 19 * look.CharWidth(), 0.1)
            << look.FontSize << " points";
    }
}

}  // namespace
