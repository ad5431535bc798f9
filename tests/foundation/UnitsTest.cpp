#include "foundation/Units.h"

#include <gtest/gtest.h>

#include <limits>

#include "foundation/Translate.h"
#include "tests/support/Support.h"

namespace {

TEST(Units, TheBestUnitOfATableIsShown) {
    const TUnits& units = Units();
    const struct {
        const TUnitTable& Table;
        int Digits;
        double Value;
        const char* Text;
    } cases[] = {
        {units.FrequencyUnits, 0, 2.5e9, "2.5 GHz"},
        {units.FrequencyUnits, 0, 1000, "1 kHz"},
        {units.FrequencyUnits, 0, 999.9999999999999, "1 kHz"},
        {units.FrequencyUnits, 0, -2500, "-2.5 kHz"},
        {units.FrequencyUnits, 0, 0, "0 Hz"},
        {units.FrequencyUnits, 0, 0.5, "0.5 Hz"},
        {units.ImperialLengthUnits, 0, 0.5, "6 in"},
        {units.ImperialLengthUnits, 0, 10560, "2 mi"},
        {units.ResistanceUnits, 0, 1.5e6, "1.5 MOhm"},
        {units.ConductanceUnits, 0, 0.02, "20 mS"},
        {units.DegreeUnits, 0, 45, "45 °"},
        {units.NoUnits, 0, 12.5, "12.5 "},
        {units.NoUnits, 4, 12.5, " 12.50"},
        {units.TimeUnits, 3, 1.2345e-9, " 1.23 ns"},
    };
    for (const auto& [table, digits, value, text] : cases)
        EXPECT_EQ(units.FormatWithUnit(digits, table, value), QString::fromUtf8(text));
}

TEST(Units, AllDigitsBeforeTheDecimalPointAreShown) {
    const struct {
        int Digits;
        double Value;
        const char* Text;
    } cases[] = {
        {6, 123.456789, " 123.457"}, {6, -0.00123456789, "-0.00123"}, {6, 1.5, " 1.50000"},   {3, 123.4, " 123."},
        {2, 1234, " 1200"},          {4, 123456, " 123500"},          {4, -99999, "-100000"}, {3, 0, " 0.00"},
    };
    for (const auto& [digits, value, text] : cases)
        EXPECT_EQ(FormatValueWithUnit(digits, {}, value), QString::fromUtf8(text));
    EXPECT_EQ(FormatValueWithUnit(6, QStringLiteral("dB"), std::numeric_limits<double>::infinity()),
              QStringLiteral(" INF dB"));
    EXPECT_EQ(FormatComplexWithUnit(4, QStringLiteral("Ohm"), 50.123, -2.5), QStringLiteral(" 50.12 - j2.500 Ohm"));
    EXPECT_EQ(FormatComplexWithUnit(4, {}, -1, 0), QStringLiteral("-1.000 + j0.000"));
    EXPECT_DOUBLE_EQ(RoundToSignificant(2, 12.5), 13);
    EXPECT_DOUBLE_EQ(RoundToSignificant(2, -12.5), -12);
}

TEST(Units, NamesFollowTheLanguage) {
    SetTranslator([](const QString& text) { return text == u"dB" ? QStringLiteral("децибелы") : text; });
    Units().Rebuild();
    EXPECT_EQ(TUnits::FormatWithUnit(0, Units().DecibelUnits, 3), QStringLiteral("3 децибел"));
    SetTranslator({});
    Units().Rebuild();
    EXPECT_EQ(TUnits::FormatWithUnit(0, Units().DecibelUnits, 3), QStringLiteral("3 dB"));
}

}  // namespace
