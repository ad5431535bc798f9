#pragma once

#include <QString>
#include <optional>

// Values with prefixed units, as the Smith chart writes and reads them: "300 kHz".

enum class TscLocale { English, Russian };

struct TscPrefix {
    double Multiplier = 1;
    QString Text{};
};

// The number that stands before the prefixed unit.
struct TscReducedValue {
    QString Number;
    TscPrefix Prefix;
};
TscReducedValue ParamReduce(double value, int digits, TscLocale locale, bool trailingZeros = true);

// `text` with the value behind it. The sign has a place of its own, so that values line up.
QString ParamToString(const QString& text, double value, int digits, bool trailingZeros, const QString& unit,
                      TscLocale locale);

// The prefix that a key stands for, such as "M"; the blank stands for none.
std::optional<TscPrefix> KeyToSubMultiple(QChar key, TscLocale locale);
