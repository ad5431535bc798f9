#include "foundation/TextConversions.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "tests/support/Support.h"

namespace {

TEST(TextConversions, FormatsNumbersForSettingsFiles) {
    const std::pair<double, const char*> cases[] = {{0, "0"},
                                                    {1, "1"},
                                                    {-2.5, "-2.5"},
                                                    {0.0001, "0.0001"},
                                                    {0.00001, "1E-5"},
                                                    {1e14, "100000000000000"},
                                                    {1e15, "1E15"},
                                                    {2.5e15, "2.5E15"},
                                                    {0.1 + 0.2, "0.3"},
                                                    {-1.25e-300, "-1.25E-300"},
                                                    {999999999999999.9, "1E15"},
                                                    {5037000, "5037000"}};
    for (const auto& [value, text] : cases) EXPECT_EQ(FormatGeneral(value), QLatin1String(text));
    EXPECT_EQ(FormatGeneral(0.1, 17), QStringLiteral("0.10000000000000001"));
}

TEST(TextConversions, ReadsNumbersAndNothingElse) {
    EXPECT_EQ(ParseFloatAnySeparator(u" 2,5 "), 2.5);
    EXPECT_EQ(ParseFloatAnySeparator(u"\u00A0−1\u202F234,5 "), -1234.5);
    EXPECT_EQ(ParseFloat(QStringView(u"+1.5E3")), 1500);
    EXPECT_EQ(ParseFloat(QStringView(u"1e-999")), 0);
    for (const char16_t* text :
         {u"", u" ", u"1,234.5", u"inf", u"nan", u"0x10", u"1e", u"1e999", u"--1", u"+-1", u"1 2", u"٣"})
        EXPECT_FALSE(ParseFloatAnySeparator(text)) << QString::fromUtf16(text).toStdString();
    EXPECT_EQ(ParseInteger(u"0x1F"), 31);
    EXPECT_EQ(ParseInteger(u"$1F"), 31);
    EXPECT_EQ(ParseInteger(u"-2147483648"), std::numeric_limits<int>::min());
    for (const char16_t* text : {u"", u"0x", u"12abc", u"2147483648", u"-2147483649", u"1.0"})
        EXPECT_FALSE(ParseInteger(text));
}

TEST(TextConversions, IntegersSaturate) {
    const double inf = std::numeric_limits<double>::infinity();
    EXPECT_EQ(ToInt(1e300), std::numeric_limits<int>::max());
    EXPECT_EQ(ToInt(-inf), std::numeric_limits<int>::min());
    EXPECT_EQ(ToInt(std::nan("")), 0);
    EXPECT_EQ(ToInt(-2.9), -2);
    EXPECT_EQ(ToInt64(9.3e18), std::numeric_limits<int64_t>::max());
    EXPECT_EQ(ToUInt32(-1), 0u);
    EXPECT_EQ(RoundToInt(2.5), 3);
    EXPECT_EQ(Limit(std::nan(""), 1.0, 2.0), 1.0);
}

}  // namespace
