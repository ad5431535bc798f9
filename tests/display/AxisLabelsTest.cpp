#include "display/AxisLabels.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace {

QString LabelsOf(const TAxisMarks& marks) {
    std::vector<TAxisLabel> labels = marks.Labels;
    std::ranges::sort(labels, {}, &TAxisLabel::Left);
    QStringList texts;
    for (const TAxisLabel& label : labels) texts += label.Text;
    return texts.join(u' ');
}

TEST(AxisLabels, FrequenciesAreExact) {
    const std::pair<double, QString> cases[] = {
        {0.3, QStringLiteral("300 kHz")},
        {8000, QStringLiteral("8 GHz")},
        {0, QStringLiteral("0 Hz")},
        {2400.0005, QStringLiteral("2.4000005 GHz")},
        {1234.5678901, QStringLiteral("1.2345678901 GHz")},
        {-0.0000004, QStringLiteral("-0.4 Hz")},
    };
    for (const auto& [mhz, text] : cases) EXPECT_EQ(FrequencyText(mhz), text);
}

TEST(AxisLabels, ValueAxisHasAsManyDecimalsAsItNeeds) {
    const auto ends = [](double top, double perDivision) {
        const QStringList labels = ValueLabels(top, perDivision, 10);
        return labels.first() + u' ' + labels[5] + u' ' + labels.last();
    };
    EXPECT_EQ(ends(50, 10), u"50 0 -50");
    EXPECT_EQ(ends(1, 0.2), u"1.0 0.0 -1.0");
    EXPECT_EQ(ends(53.217, 10), u"53.2 3.2 -46.8");
    EXPECT_EQ(ends(1e-5, 2e-6), u"1E-5 0 -1E-5");
    EXPECT_EQ(ends(-123.456, 1), u"-123.46 -128.46 -133.46");
    EXPECT_EQ(ends(-9995.53, 1), u"-9995.5 -10000.5 -10005.5") << "long labels have fewer decimals";
    EXPECT_EQ(ends(-1000, 0.001), u"-1000.000 -1000.005 -1000.010");
    EXPECT_EQ(ends(0.0200004, 1e-7), u"0.0200004 0.0199999 0.0199994");
    EXPECT_EQ(ends(3.005e-4, 1e-7), u"0.0003005 0.0003 0.0002995");
}

TEST(AxisLabels, StimulusLinesAreAtRoundValues) {
    const auto labels = [](double begin, double end, int width, const TUnitTable& units) {
        return LabelsOf(RoundMarks({begin, end, units, false, {}}, width, 8));
    };
    const TUnitTable& hertz = Units().FrequencyUnits;
    EXPECT_EQ(labels(300e3, 8e9, 1000, hertz), u"1 2 3 4 5 6 7 GHz");
    EXPECT_EQ(labels(2.4e9, 2.48e9, 1000, hertz), u"2.40 2.41 2.42 2.43 2.44 2.45 2.46 2.47 GHz");
    EXPECT_EQ(labels(0.999995e9, 1.000005e9, 600, hertz), u"0.999996 0.999998 1.000000 1.000002 GHz");
    EXPECT_EQ(labels(-10e-9, 10e-9, 400, Units().TimeUnits), u"-10 -8 -6 -4 -2 0 2 4 6 8 ns");
    EXPECT_EQ(labels(100e6, 1100e6, 420, hertz), u"0.2 0.3 0.4 0.5 0.6 0.7 0.8 0.9 GHz") << "0.1 must not displace 0.2";
    EXPECT_EQ(labels(1e9, 1e9, 400, hertz), u"");
    EXPECT_EQ(labels(300e3, 1.3e9, 30, hertz), u"") << "a unit without numbers must not be shown";
    EXPECT_LT(labels(1e9, std::nextafter(1e9, 2e9), 400, hertz).size(), 100)
        << "almost equal ends must not cause an endless loop";
}

TEST(AxisLabels, LogarithmicAxisLabelsDecadesFirst) {
    const TStimulusAxis axis{300e3, 8e9, Units().FrequencyUnits, true, {}};
    const TAxisMarks wide = RoundMarks(axis, 1000, 8);
    EXPECT_EQ(wide.Lines.size(), 6 + 9 * 3 + 7) << "one line for each digit of each decade, without those at the frame";
    EXPECT_TRUE(LabelsOf(wide).contains(u"1 MHz 2 MHz 5 MHz 10 MHz")) << LabelsOf(wide).toStdString();
    EXPECT_EQ(LabelsOf(RoundMarks(axis, 400, 8)), u"1 MHz 10 MHz 100 MHz 1 GHz");
    EXPECT_EQ(LabelsOf(RoundMarks(axis, 250, 8)), u"1 MHz 100 MHz") << "every second decade must have a label";
}

}  // namespace
