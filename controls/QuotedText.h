#pragma once

#include <QString>
#include <QStringView>
#include <optional>

// Takes the quoted text at the start of `rest`, which begins behind it afterwards. Inside the quotes \" is a quote,
// \\ a backslash, \n a line feed and \t a tab. None, and `rest` as it was, when there is no whole quoted text.
std::optional<QString> TakeQuoted(QStringView& rest);
