#include "controls/ValueEntry.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "foundation/NumericHelpers.h"
#include "foundation/TextConversions.h"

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
constexpr QStringView KeypadSigns = u"/*+";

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
    if (const int sign = 3 * static_cast<int>(KeypadSigns.indexOf(letter) + 1)) {
        const std::optional<double> big = FindMultiple(sign, quantity);
        return big ? big : FindMultiple(-sign, quantity);
    }
    // Nobody means millihertz: the other letter case will do where only that names a unit.
    for (const QChar c : {letter, letter.isUpper() ? letter.toLower() : letter.toUpper()})
        for (const TMultiplier& multiplier : Multipliers)
            if (multiplier.Letters.contains(c))
                if (const auto factor = FindMultiple(multiplier.Exponent, quantity)) return factor;
    return {};
}

std::optional<TTypedUnit> FindTypedUnit(QStringView letters, TQuantity quantity) {
    const TMeasureUnit* found = nullptr;
    int fitting = 0;
    for (const TMeasureUnit& unit : Units().Of(quantity)) {
        if (!unit.Name.startsWith(letters, Qt::CaseInsensitive)) continue;
        ++fitting;
        if (!found || unit.Name.size() == letters.size()) found = &unit;
    }
    if (fitting == 1 || (found && found->Name.size() == letters.size()))
        return TTypedUnit{found->Multiplier / TUnits::InBaseUnit(quantity), fitting == 1};
    if (letters.size() != 1) return {};
    const std::optional<double> factor = FindMultiplier(letters.front(), quantity);
    return factor ? std::optional(TTypedUnit{*factor, fitting == 0}) : std::nullopt;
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

std::optional<double> TextTimesUnit(QStringView text, double unit) {
    if (const std::optional<int> exponent = PowerOfTen(unit)) return ParseNumber(text, *exponent);
    std::optional<double> value = ParseNumber(text, 0);
    if (value) *value *= unit;
    return value && std::isfinite(*value) ? value : std::nullopt;
}

std::optional<double> TextToValue(QStringView text, TQuantity quantity) {
    text = Trim(text);
    qsizetype end = text.size();
    while (end > 0 && !text[end - 1].isDigit() && text[end - 1] != u'.' && text[end - 1] != u',') --end;
    const QStringView letters = Trim(text.mid(end));
    if (letters.isEmpty()) return ParseNumber(text, 0);
    const std::optional<TTypedUnit> unit = FindTypedUnit(letters, quantity);
    return unit ? TextTimesUnit(text.left(end), unit->Factor) : std::nullopt;
}

std::optional<TTypedUnit> TypeUnit(QString& letters, QChar letter, TQuantity quantity) {
    for (const QString& typed : {letters + letter, QString(letter)}) {
        const std::optional<TTypedUnit> unit = FindTypedUnit(typed, quantity);
        if (!unit) continue;
        letters = typed;
        return unit;
    }
    return {};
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
