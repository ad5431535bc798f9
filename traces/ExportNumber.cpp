#include "traces/ExportNumber.h"

#include <charconv>

QByteArray ExportNumber(double value) {
    char text[32];
    const auto end = std::to_chars(text, text + sizeof text, value, std::chars_format::scientific, 8).ptr;
    return QByteArray(text, end - text).toUpper();
}

QByteArray PaddedNumber(double value) {
    return value < 0 ? ExportNumber(value) : ' ' + ExportNumber(value);
}
