#include "controls/ValueEntry.h"

#include <cmath>
#include <utility>

#include "foundation/TextConversions.h"

namespace {

constexpr QStringView GroupLetters = u"fpnum kMGT";  // powers of 1000 from -5 on; the blank is none
constexpr int FirstGroup = -5;
constexpr int LastGroup = 4;

QChar PendingCharacter;

// Multiplier letters of both alphabets, and the signs that stand for them on a numeric keypad.
struct TMultiplier {
    QStringView Letters;
    int Exponent;
};
constexpr TMultiplier Multipliers[] = {
    {u"kKкК", 3},   {u"MМ", 6},    {u"GgГг", 9}, {u"TtТт", 12},  {u"mм", -3},
    {u"uU~µμ", -6}, {u"nNнН", -9}, {u"pп", -12}, {u"fFфФ", -15},
};
constexpr QStringView KeypadSigns = u"/*+";

std::optional<int> LetterExponent(QChar letter) {
    for (const TMultiplier& multiplier : Multipliers)
        if (multiplier.Letters.contains(letter)) return multiplier.Exponent;
    return {};
}

}  // namespace

QString ValueToText(double value, bool useSuffixes, bool bigValue) {
    if (!std::isfinite(value)) return {};
    const int digits = bigValue ? 12 : 8;
    if (value == 0) return QStringLiteral("0");

    // Rounded first, so that 999.9999999999 counts as 1000.
    const QString rounded = QString::number(value, 'e', digits - 1);
    const qsizetype mark = rounded.indexOf(u'e');
    const int exponent = QStringView(rounded).mid(mark + 1).toInt();
    // A text of so few digits becomes a double and the same text again without a change.
    const auto shifted = [&](int by) { return FormatGeneral(TextToValue(rounded, by).value_or(value), digits); };
    if (useSuffixes && (exponent >= 3 || exponent < -2)) {
        const int group = Limit(exponent >= 0 ? exponent / 3 : (exponent - 2) / 3, FirstGroup, LastGroup);
        return shifted(-3 * group) + GroupLetters[group - FirstGroup];
    }
    if (exponent >= -4 && exponent < digits) return shifted(0);
    return shifted(-exponent) + u'E' + QString::number(exponent);
}

std::optional<double> TextToValue(QStringView text, int exponent) {
    text = Trim(text);
    if (!text.isEmpty()) {
        if (const auto letter = LetterExponent(text.back())) {
            exponent += *letter;
            text = Trim(text.chopped(1));
        }
    }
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

std::optional<double> TextToValue(QStringView text) {
    return TextToValue(text, 0);
}

std::optional<int> MultiplierExponent(QChar key, bool bigValue) {
    if (const int sign = static_cast<int>(KeypadSigns.indexOf(key)); sign >= 0) return (bigValue ? 3 : -3) * (sign + 1);
    return LetterExponent(key);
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
