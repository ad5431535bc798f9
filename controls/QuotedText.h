#pragma once

#include <QString>
#include <QStringView>
#include <optional>

// Takes the quoted text at the start of `rest`, which begins behind it afterwards. Inside the quotes \" is a quote,
// \\ a backslash, \n a line feed and \t a tab. Nothing, and `rest` as it was, unless a whole quoted text stands there.
std::optional<QString> TakeQuoted(QStringView& rest);
