#include "plugins/converter/ChartValues.h"

#include <algorithm>
#include <cmath>
#include <iterator>

using namespace Qt::StringLiterals;

namespace {

struct TPrefixRow {
    double Multiplier;
    char16_t Key;
    QString English;
    QString Russian;

    TscPrefix In(TscLocale locale) const { return {Multiplier, locale == TscLocale::English ? English : Russian}; }
};

const TPrefixRow Prefixes[] = {
    {1e-18, u'a', u"a"_s, u"а"_s}, {1e-15, u'f', u"f"_s, u"ф"_s}, {1e-12, u'p', u"p"_s, u"п"_s},
    {1e-9, u'n', u"n"_s, u"н"_s},  {1e-6, u'u', u"µ"_s, u"мк"_s}, {1e-3, u'm', u"m"_s, u"м"_s},
    {1e3, u'k', u"k"_s, u"к"_s},   {1e6, u'M', u"M"_s, u"М"_s},   {1e9, u'G', u"G"_s, u"Г"_s},
    {1e12, u'T', u"T"_s, u"Т"_s},  {1e15, u'P', u"P"_s, u"П"_s},  {1e18, u'E', u"E"_s, u"Э"_s},
};

}  // namespace

TscReducedValue ParamReduce(double value, int digits, TscLocale locale, bool trailingZeros) {
    const double size = std::abs(value);
    if (size < Prefixes[0].Multiplier) value = 0;
    TscPrefix prefix;
    if (value != 0 && (size < 1 || size >= 1000)) {
        const auto above = std::ranges::upper_bound(Prefixes, size, {}, &TPrefixRow::Multiplier);
        prefix = std::prev(above)->In(locale);
    }
    const double number = value / prefix.Multiplier;
    return {trailingZeros ? QString::asprintf("%#.*g", digits, number) : QString::number(number, 'g', digits), prefix};
}

QString ParamToString(const QString& text, double value, int digits, bool trailingZeros, const QString& unit,
                      TscLocale locale) {
    const TscReducedValue reduced = ParamReduce(value, digits, locale, trailingZeros);
    const QString gap = text.isEmpty() ? QString() : value >= 0 ? u"  "_s : u" "_s;
    return text + gap + reduced.Number + u' ' + reduced.Prefix.Text + unit;
}

std::optional<TscPrefix> KeyToSubMultiple(QChar key, TscLocale locale) {
    if (key == u' ') return TscPrefix();
    const auto row = std::ranges::find(Prefixes, key.unicode(), &TPrefixRow::Key);
    if (row == std::end(Prefixes)) return {};
    return row->In(locale);
}
