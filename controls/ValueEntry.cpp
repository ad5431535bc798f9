#include "controls/ValueEntry.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "foundation/NumericHelpers.h"
#include "foundation/TextConversions.h"
#include "foundation/Translate.h"

using namespace Qt::StringLiterals;

namespace {

QChar PendingCharacter;

// Multiplier letters of both alphabets.
struct TMultiplier {
    QStringView Letters;  // the first is the one shown
    int Exponent;
};
constexpr TMultiplier Multipliers[] = {
    {u"kKкК", 3},   {u"MМ", 6},    {u"GgГг", 9}, {u"TtТт", 12},  {u"mм", -3},
    {u"uU~µμ", -6}, {u"nNнН", -9}, {u"pп", -12}, {u"fFфФ", -15},
};
// The power of ten that a number is, if it is one.
std::optional<int> PowerOfTen(double x) {
    const double exponent = std::log10(x);
    if (std::abs(exponent - std::round(exponent)) > 1e-9) return {};
    return RoundToInt(exponent);
}

// A number times a power of ten, with one rounding only.
std::optional<double> ParseNumber(QStringView text, int exponent) {
    text = Trim(text);
    qsizetype mark = text.indexOf(u'e', 0, Qt::CaseInsensitive);
    if (mark < 0) {
        mark = text.size();
    } else {
        const std::optional<int> written = ParseInteger(text.mid(mark + 1));
        if (!written || std::abs(int64_t{*written}) > 10000) return {};
        exponent += *written;
    }
    return ParseFloatAnySeparator(text.left(mark).toString() + u'E' + QString::number(exponent));
}

// The number 10^exponent of the quantity's units: a unit of that size, or any size for plain numbers.
std::optional<double> FindMultiple(int exponent, TQuantity quantity) {
    if (quantity == TQuantity::Number) return std::pow(10, exponent);
    if (quantity == TQuantity::Count) return {};
    for (const TMeasureUnit& unit : Units().Of(quantity))
        if (PowerOfTen(unit.Multiplier) == exponent) return unit.Multiplier / TUnits::InBaseUnit(quantity);
    return {};
}

std::optional<double> FindMultiplier(QChar letter, TQuantity quantity) {
    // Nobody means millihertz: the other letter case will do where only that names a unit.
    for (const QChar c : {letter, letter.isUpper() ? letter.toLower() : letter.toUpper()})
        for (const TMultiplier& multiplier : Multipliers)
            if (multiplier.Letters.contains(c))
                if (const auto factor = FindMultiple(multiplier.Exponent, quantity)) return factor;
    return {};
}

// Letters that would do as another unit of the quantity, but are the sign of one that it does not have.
bool IsForeignUnit(QStringView letters, TQuantity quantity) {
    // Milliohms are no megaohms, and a metre is no mile.
    return (quantity == TQuantity::Ohms && (letters.startsWith(u'm') || letters.startsWith(u'м'))) ||
           (quantity == TQuantity::Feet && letters.compare(u'm', Qt::CaseInsensitive) == 0);
}

// The letters behind a number as the tables of units spell them, without the "/Div" of scales.
QString Spelled(QStringView letters) {
    QString unit = letters.toString().remove(u' ');
    for (const auto& [sign, spelling] :
         {std::pair(u"µ"_s, u"u"_s), {u"μ"_s, u"u"_s}, {u"Ω"_s, u"Ohm"_s}, {u"Ω"_s, u"Ohm"_s}, {u"deg"_s, u"°"_s}})
        unit.replace(sign, spelling);
    const qsizetype slash = unit.indexOf(u'/');
    for (const QString& division : {TranslateText(u"/Div"_s), u"/Div"_s})
        if (slash >= 0 && division.startsWith(unit.mid(slash), Qt::CaseInsensitive)) return unit.left(slash);
    return unit;
}

// A number without a unit is in that of its field. One of quite another size was written in seconds or farads by a
// program, and needs its unit.
bool IsInOwnUnit(double value, TQuantity quantity) {
    constexpr double least = 1e-6, most = 1e6;
    switch (quantity) {
        case TQuantity::Scaled:
        case TQuantity::Nanoseconds:
        case TQuantity::Picoseconds:
            return value == 0 || std::abs(value) >= least;
        case TQuantity::GigaohmsPerSecond:
            return std::abs(value) <= most;
        default:
            return true;
    }
}

}  // namespace

QString ValueToText(double value, TQuantity quantity) {
    if (!std::isfinite(value)) return {};
    const bool isTime = quantity == TQuantity::Seconds;
    const int digits = isTime ? 8 : 12;
    if (value == 0 || (!isTime && quantity != TQuantity::Hertz)) return FormatGeneral(value, digits);

    // Rounded first, so that 999.9999999999 counts as 1000.
    const QString rounded = QString::number(value, 'e', digits - 1);
    const int exponent = QStringView(rounded).mid(rounded.indexOf(u'e') + 1).toInt();
    if (exponent < 3 && exponent >= -2) return FormatGeneral(value, digits);
    int group = 3 * (exponent >= 0 ? exponent / 3 : (exponent - 2) / 3);
    group = isTime ? Limit(group, -12, 0) : Limit(group, 0, 9);
    const auto* const letter = std::ranges::find(Multipliers, group, &TMultiplier::Exponent);
    // A text of so few digits becomes a double and the same text again without a change.
    const QString number = FormatGeneral(ParseNumber(rounded, -group).value_or(value), digits);
    return letter == std::end(Multipliers) ? number : number + letter->Letters.front();
}

void StepFrequency(double& hertz, int rate, double least) noexcept {
    hertz = StepValue(hertz, rate, least);
}

std::optional<TTypedUnit> FindUnit(QStringView typed, TQuantity quantity) {
    const QString letters = Spelled(typed);
    if (letters.isEmpty() || IsForeignUnit(letters, quantity)) return {};
    const TMeasureUnit* found = nullptr;
    bool isWhole = false;
    int fitting = 0;
    for (const TMeasureUnit& unit : Units().Of(quantity)) {
        const auto fits = [&](QStringView name) { return name.startsWith(letters, Qt::CaseInsensitive); };
        if (!fits(unit.Name) && !fits(unit.Symbol)) continue;
        ++fitting;
        const bool whole = letters.size() == (fits(unit.Name) ? unit.Name : unit.Symbol).size();
        if (!found || whole) found = &unit;
        isWhole = isWhole || whole;
    }
    if (fitting == 1 || isWhole) return TTypedUnit{found->Multiplier / TUnits::InBaseUnit(quantity), fitting == 1};
    if (letters.size() != 1) return {};
    const std::optional<double> factor = FindMultiplier(letters.front(), quantity);
    return factor ? std::optional(TTypedUnit{*factor, fitting == 0}) : std::nullopt;
}

std::optional<double> TextTimesUnit(QStringView text, double unit) {
    if (const std::optional<int> exponent = PowerOfTen(unit)) return ParseNumber(text, *exponent);
    std::optional<double> value = ParseNumber(text, 0);
    if (value) *value *= unit;
    return value && std::isfinite(*value) ? value : std::nullopt;
}

std::optional<double> TextToValue(QStringView text, TQuantity quantity, double unit) {
    const QString typed = PlainNumber(text);
    qsizetype end = typed.size();
    while (end > 0 && !typed[end - 1].isDigit() && typed[end - 1] != u'.' && typed[end - 1] != u',') --end;
    const QStringView number = QStringView(typed).left(end);
    const QString letters = Spelled(QStringView(typed).mid(end));
    if (letters.isEmpty()) {
        const std::optional<double> value = TextTimesUnit(number, unit);
        return value && IsInOwnUnit(*value, quantity) ? value : std::nullopt;
    }
    const std::optional<TTypedUnit> written = FindUnit(letters, quantity);
    return written ? TextTimesUnit(number, written->Factor) : std::nullopt;
}

std::optional<TTypedUnit> FindKeypadUnit(QChar sign, TQuantity quantity) {
    const int exponent = 3 * static_cast<int>(QStringView(u"/*+").indexOf(sign) + 1);
    if (exponent == 0) return {};
    std::optional<double> factor = FindMultiple(exponent, quantity);
    if (!factor) factor = FindMultiple(-exponent, quantity);
    return factor ? std::optional(TTypedUnit{*factor, true}) : std::nullopt;
}

TTypedCharacter::TTypedCharacter(QChar character) noexcept {
    PendingCharacter = character;
}

TTypedCharacter::~TTypedCharacter() {
    PendingCharacter = {};
}

QChar TTypedCharacter::Take() noexcept {
    return std::exchange(PendingCharacter, QChar());
}
