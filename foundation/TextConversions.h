#pragma once

#include <QByteArray>
#include <QString>
#include <QStringView>
#include <cmath>
#include <cstdint>
#include <limits>
#include <optional>

// Numbers as text and back, for files, the wire and entry fields. Never depends on the locale: the decimal separator is
// a point; what reads text from people or old files takes a comma as well, where the name says so. Bytes are UTF-8.

// Without the blanks and control characters at both ends (all up to U+0020).
QStringView Trim(QStringView text) noexcept;
QByteArrayView Trim(QByteArrayView text) noexcept;

// A whole decimal number with optional sign, or hexadecimal after "$", "0x" or "0X"; none when it is anything else or
// does not fit.
std::optional<int> ParseInteger(QStringView text) noexcept;
std::optional<int> ParseInteger(QByteArrayView text) noexcept;

// A whole decimal number with optional sign and exponent. "inf", "nan" and hexadecimal forms do not count.
std::optional<double> ParseFloat(QStringView text) noexcept;
std::optional<double> ParseFloat(QByteArrayView text) noexcept;

// As ParseFloat, blanks around it allowed and "," taken like ".". The first reads what people type and paste: it also
// knows the signs and blanks of PlainNumber().
std::optional<double> ParseFloatAnySeparator(QStringView text);
std::optional<double> ParseFloatAnySeparator(QByteArrayView text) noexcept;

// A number that may come from a data sheet, a spreadsheet or a web page, with a unit or without: its minus signs and
// blanks become those of a keyboard, and "1 000 000" loses the blanks between its groups.
QString PlainNumber(QStringView text);

// The general form: up to `digits` significant digits without trailing zeros; plain from 0.0001 up to 1E15, else with
// "E", as in 1E-5 or 2.5E15. With 15 digits it is the form of settings files; 17 digits give every double back.
QString FormatGeneral(double value, int digits = 15);

// "###0.######": up to `decimals` decimals without trailing zeros, no exponent.
QString FormatPlain(double value, int decimals = 6);

// Exactly `decimals` decimals, as printf's "%.*f".
QString FormatFixed(double value, int decimals);

// For exported tables: nine significant digits, as in 1.23456789E+01 and -4.50000000E-03. Never -0.
QByteArray ExportNumber(double value);
// With a blank in place of the sign, so that columns line up.
QByteArray PaddedNumber(double value);

// The nearest representable integer for any double, the fraction cut off; not a number gives 0.
// This is the only way from a floating value to an integer.
template <class T>
T Saturate(double value) noexcept {
    if (std::isnan(value)) return 0;
    // The limits as doubles: the upper one is exact or the next power of two, which is out of range as well.
    if (value <= static_cast<double>(std::numeric_limits<T>::min())) return std::numeric_limits<T>::min();
    if (value >= static_cast<double>(std::numeric_limits<T>::max())) return std::numeric_limits<T>::max();
    return static_cast<T>(value);
}
inline int ToInt(double value) noexcept {
    return Saturate<int>(value);
}
inline int64_t ToInt64(double value) noexcept {
    return Saturate<int64_t>(value);
}
inline uint32_t ToUInt32(double value) noexcept {
    return Saturate<uint32_t>(value);
}
// The same with halves rounded away from zero.
int RoundToInt(double value) noexcept;

// Limits `value` to the range; anything that is not a number becomes `low`.
inline double Limit(double value, double low, double high) noexcept {
    if (!(value >= low)) return low;
    return value > high ? high : value;
}
inline int Limit(int value, int low, int high) noexcept {
    return value < low ? low : value > high ? high : value;
}
