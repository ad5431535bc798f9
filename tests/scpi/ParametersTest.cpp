#include "scpi/Parameters.h"

#include <gtest/gtest.h>

#include "tests/support/Support.h"

using namespace ParamSpecs;

namespace {

struct TParsed {
    TParam Parameters[4];
    int Code;
};

TParsed Parse(const TParamSpec& spec, std::string_view text) {
    TParsed parsed;
    parsed.Code = ParseParameters({.Pattern = "TEST", .Parameters = {spec}}, text, parsed.Parameters);
    return parsed;
}

TEST(Parameters, Numbers) {
    const struct {
        const char* Text;
        double Value;
    } cases[] = {{"1E6", 1e6},
                 {"1e6", 1e6},
                 {"1000000", 1e6},
                 {"1 MHZ", 1e6},
                 {"1MHz", 1e6},
                 {"1 m h z", 1e6},
                 {"1000 KHZ", 1e6},
                 {".5 MAHZ", 5e5},
                 {"+5.", 5},
                 {"-0.25E1 HZ", -2.5},
                 {"1 E 6", NAN},
                 {"1 E+6", 1e6},
                 {"#B101", 5},
                 {"#q17", 15},
                 {"#HFF HZ", 255},
                 {"1E-100", 0},
                 {"1E43", 1e43},
                 {"12345678901234567890123", 1.2345678901234567890123e22},
                 {"0.00000000000000000000000000000000000000000000000000001", 1e-53},
                 {"18446744073709551616", 18446744073709551616.},
                 {"1.00000000000000000000000000009", 1}};
    for (const auto& [text, value] : cases) {
        const TParsed parsed = Parse(Hertz, text);
        if (std::isnan(value)) {
            EXPECT_EQ(parsed.Code, 104) << text;
        } else {
            ASSERT_EQ(parsed.Code, 0) << text;
            EXPECT_DOUBLE_EQ(ParamDouble(parsed.Parameters[0]), value) << text;
        }
    }
}

TEST(Parameters, InvalidNumbers) {
    const struct {
        TParamSpec Spec;
        const char* Text;
        int Code;
    } cases[] = {
        {Hertz, "1 MS", 107},     {Number, "5 V", 107},
        {Number, "#HFG", 107},    {Seconds, "1 XS", 107},
        {Number, "1E44", 106},    {Number, "1E99999999999", 106},
        {Hertz, "1E42 MHZ", 106}, {Number, "#HFFFFFFFFFFFFFFFFF", 106},
        {Number, "-", 104},       {Number, ".", 104},
        {Number, "1E", 104},      {Number, "1E-", 104},
        {Number, "#", 104},       {Number, "#15abcde", 104},
        {Number, "#B", 104},      {Number, "NAN", 104},
        {Number, "'5'", 104},     {Number, "(5", 102},
        {Number, "5)", 102},      {Number, "'5", 101},
        {Number, "- 5", 104},     {Number, "1.2.3", 107},
    };
    for (const auto& [spec, text, code] : cases) EXPECT_EQ(Parse(spec, text).Code, code) << text;
}

TEST(Parameters, WholeNumbers) {
    const auto number = [](const char* text) { return Parse(Number, text).Parameters[0]; };
    EXPECT_EQ(ParamUnsigned(number("-5.9")), 5u);
    EXPECT_EQ(ParamUnsigned(number("200.99999999999997")), 201u) << "2.01 * 100 in a script";
    EXPECT_EQ(ParamUnsigned(number("4294967295")), 4294967295u);
    EXPECT_EQ(ErrorOf([&] { ParamUnsigned(number("4294967296")); }), 106);
    EXPECT_EQ(ErrorOf([&] { ParamUnsigned(number("1E43")); }), 106);
    EXPECT_EQ(ParamUnsigned(number("0E43")), 0u);
    EXPECT_EQ(ParamInteger(number("-2147483647")), -2147483647);
    EXPECT_EQ(ErrorOf([&] { ParamInteger(number("2147483648")); }), 106);
    EXPECT_EQ(ErrorOf([&] { ParamBool(number("1")); }), 104) << "another kind of parameter";
}

TEST(Parameters, PowersAreConvertedToDbm) {
    const auto level = [](const char* text) { return ParamLevel(Parse(OrLimits(Power), text).Parameters[0]); };
    EXPECT_DOUBLE_EQ(level("100 UW"), -10);
    EXPECT_DOUBLE_EQ(level("-3 DBW"), 27);
    EXPECT_DOUBLE_EQ(level("-3 DBM"), -3);
    EXPECT_DOUBLE_EQ(level("-3"), -3);
    EXPECT_EQ(level("0 W"), -1e100);
    EXPECT_EQ(level("MIN"), -1e100);
    EXPECT_EQ(level("maximum"), 1e100);
    EXPECT_EQ(Parse(OrLimits(Power), "MINI").Code, 104);
    EXPECT_EQ(Parse(OrLimits(Power), "1 HZ").Code, 107);
}

TEST(Parameters, BooleansAndWords) {
    for (const char* text : {"ON", "on", "1", "-2", "0.5", "#B1"})
        EXPECT_TRUE(ParamBool(Parse(Boolean, text).Parameters[0])) << text;
    for (const char* text : {"OFF", "oFf", "0", "0.4"})
        EXPECT_FALSE(ParamBool(Parse(Boolean, text).Parameters[0])) << text;
    for (const char* text : {"YES", "1 V", "'ON'", "O"}) EXPECT_EQ(Parse(Boolean, text).Code, 104) << text;

    const TParamSpec words = Word("LINear|LOGarithmic|A/B|REAL32|REAL");
    const char* spellings[] = {"lin", "LOGARITHMIC", "a/b", "Real32", "real"};
    for (int i = 0; i < 5; ++i) EXPECT_EQ(ParamWordIndex(Parse(words, spellings[i]).Parameters[0]), i) << spellings[i];
    for (const char* text : {"LI", "LINE", "LINEARE", "LIN|LOG", "5"}) EXPECT_EQ(Parse(words, text).Code, 104) << text;
}

TEST(Parameters, Strings) {
    const struct {
        const char* Text;
        const char* Value;
    } cases[] = {{"'a, b;(c'", "a, b;(c"},     {"\"it's\"", "it's"}, {"'it''s'", "it''s"},
                 {" bare.cfg \r", "bare.cfg"}, {"''", ""},           {"'Ω'", "Ω"},
                 {"'gr\xfc\xdf'", "grüß"}};
    for (const auto& [text, value] : cases) {
        const TParsed parsed = Parse(String, text);
        ASSERT_EQ(parsed.Code, 0) << text;
        EXPECT_EQ(ParamString(parsed.Parameters[0]), QString::fromUtf8(value)) << text;
    }
    EXPECT_EQ(Parse(String, "\"abc").Code, 101);
    EXPECT_EQ(Parse(String, "'abc'd").Code, 104);
    EXPECT_EQ(Parse(String, ",'a'").Code, 104);
    EXPECT_EQ(ErrorOf([] { ParamString(Parse(Number, "1").Parameters[0]); }), 220);
}

TEST(Parameters, Lists) {
    const auto numbers = [](const char* text) { return ParamNumberList(Parse(List, text).Parameters[0]); };
    EXPECT_EQ(numbers("1, -2.5 ,3E2\r"), (std::vector<double>{1, -2.5, 300}));
    EXPECT_EQ(numbers("(1,2)"), (std::vector<double>{1, 2}));
    EXPECT_EQ(numbers("1,2:4,5"), (std::vector<double>{1}));
    for (const char* text : {"1,,2", "1,2,", "1:2:3", "1:", "a", "()", "1 HZ,2", "1,'2'"})
        EXPECT_EQ(Parse(List, text).Code, 104) << text;
}

}  // namespace
