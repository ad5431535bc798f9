#include "traces/ExportText.h"

#include <QDateTime>
#include <QLocale>
#include <charconv>

#include "instrument/Device.h"

QByteArray ExportNumber(double value) {
    char text[32];
    // Adding 0 turns -0 into 0.
    const auto end = std::to_chars(text, text + sizeof text, value + 0.0, std::chars_format::scientific, 8).ptr;
    return QByteArray(text, end - text).toUpper();
}

QByteArray PaddedNumber(double value) {
    return value < 0 ? ExportNumber(value) : ' ' + ExportNumber(value);
}

QByteArray ExportHead(const TDevice& device) {
    const QLocale locale = QLocale::system();
    const QDateTime now = QDateTime::currentDateTime();
    const QString text = QStringLiteral("! %1\r\n! Date: %2 %3\r\n")
                             .arg(device.IdentificationText(), locale.toString(now.date(), QLocale::ShortFormat),
                                  now.toString(u"HH:mm:ss"));
    return text.toUtf8();
}
