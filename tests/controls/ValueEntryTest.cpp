#include "controls/ValueEntry.h"

#include <gtest/gtest.h>

#include <limits>

#include "tests/support/Support.h"

TEST(ValueEntryTest, ShowsValuesAsPeopleTypeThem) {
    const struct {
        double Value;
        bool Suffixes, Big;
        const char16_t* Text;
    } cases[] = {
        {1234567891, true, true, u"1.234567891G"},
        {300000, true, true, u"300k"},
        {999.9999999999999, true, true, u"1k"},
        {0.13, true, true, u"0.13"},
        {-55, true, true, u"-55"},
        {0, true, true, u"0"},
        {-2.5e15, true, true, u"-2500T"},
        {0.0005, true, false, u"500u"},
        {1.5e-9, true, false, u"1.5n"},
        {0.00999, true, false, u"9.99m"},
        {0.01, true, false, u"0.01"},
        {0.084, true, false, u"0.084"},
        {2.5e-18, true, false, u"0.0025f"},
        {2.5e9, false, false, u"2.5E9"},
        {99999999, false, false, u"99999999"},
        {10000000.5, false, true, u"10000000.5"},
        {0.00005, false, true, u"5E-5"},
        {std::numeric_limits<double>::infinity(), true, true, u""},
        {std::numeric_limits<double>::quiet_NaN(), false, true, u""},
    };
    for (const auto& c : cases) EXPECT_EQ(ValueToText(c.Value, c.Suffixes, c.Big), QString::fromUtf16(c.Text));
}

TEST(ValueEntryTest, ReadsWhatPeopleType) {
    const struct {
        const char16_t* Text;
        std::optional<double> Value;
    } cases[] = {
        {u" 1.001k ", 1001}, {u"0,5", 0.5},  {u"1.234567891G", 1234567891},
        {u"-3.3m", -0.0033}, {u"7µ", 7e-6},  {u"2,2М", 2.2e6},
        {u"2.5E9", 2.5e9},   {u"1.2.3", {}}, {u"-", {}},
        {u"", {}},           {u"k", {}},     {u"nan", {}},
        {u"inf", {}},        {u"1e400", {}}, {u"1e99999999999", {}},
        {u"0x10", {}},       {u"5kk", {}},
    };
    for (const auto& c : cases) EXPECT_EQ(TextToValue(c.Text), c.Value) << QString::fromUtf16(c.Text).toStdString();
}

// A setter of a count cuts the fraction off, so 1.001k must not be a hair below 1001.
TEST(ValueEntryTest, EveryPointCountSurvivesItsText) {
    for (int points = 2; points <= 200001; ++points)
        ASSERT_EQ(TextToValue(ValueToText(points, true, true)), points)
            << ValueToText(points, true, true).toStdString();
}

TEST(ValueEntryTest, KeypadSignsDependOnTheQuantity) {
    EXPECT_EQ(MultiplierExponent(u'*', true), 6);
    EXPECT_EQ(MultiplierExponent(u'*', false), -6);
    EXPECT_EQ(MultiplierExponent(u'М', false), 6);
    EXPECT_EQ(MultiplierExponent(u'м', true), -3);
    EXPECT_EQ(MultiplierExponent(u'x', true), std::nullopt);
}
