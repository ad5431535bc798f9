#include "program/ViewProperties.h"

#include <gtest/gtest.h>

#include "foundation/FastIni.h"

namespace {

const QString Section = QStringLiteral("ViewProperties");

TEST(ViewProperties, SettersLimitValuesAndReportChanges) {
    TViewProperties properties;
    int changes = 0;
    const TListener onChange = properties.OnChange.Listen([&changes] { ++changes; });
    properties.SetFontSize(2);
    EXPECT_EQ(properties.FontSize(), 8);
    properties.SetFontSize(30);
    EXPECT_EQ(properties.FontSize(), 24);
    EXPECT_EQ(changes, 2);
    properties.SetGridColor(properties.GridColor());
    properties.SetMainColor(8, 0);
    EXPECT_EQ(changes, 2);

    properties.SetMarkerColor(0, 0x3264C8);
    EXPECT_EQ(properties.MarkerAuxColor(0), 0x214386u);
    properties.SetInverseColor(true);
    EXPECT_EQ(properties.BackgroundColor(), 0xFFFFFFu);
    EXPECT_EQ(properties.MainColor(0), 0x800080u);
}

TEST(ViewProperties, SavesAndLoadsSettings) {
    TViewProperties properties;
    properties.SetMainColor(3, 0x123456);
    properties.SetDataWidth(2.5);
    properties.SetEnableUpdate(false);
    properties.SetBackgroundColor(0x101010);
    properties.Bounds = {-5, 10, 600, 400};
    TFastIni settings;
    properties.SaveSettings(settings);
    TViewProperties again;
    again.LoadSettings(settings);
    EXPECT_EQ(again.MainColor(3), 0x123456u);
    EXPECT_EQ(again.DataWidth(), 2.5);
    EXPECT_EQ(again.BackgroundColor(), 0x101010u);
    EXPECT_EQ(again.Bounds.Left, -5);
    EXPECT_EQ(again.Bounds.Height, 400);
    EXPECT_TRUE(again.EnableUpdate()) << "the display must be on after a restart, even if a script has switched it off";

    settings.EraseSection(Section);
    settings.WriteString(Section, QStringLiteral("FontSize"), QStringLiteral("99"));
    settings.WriteString(Section, QStringLiteral("DataWidth"), QStringLiteral("nan"));
    again.LoadSettings(settings);
    EXPECT_EQ(again.FontSize(), 24);
    EXPECT_EQ(again.DataWidth(), 1);

    again.ResetDefaults();
    again.SaveSettings(settings);
    EXPECT_FALSE(settings.SectionExists(Section));
}

}  // namespace
