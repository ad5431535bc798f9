#pragma once

#include "foundation/FastIni.h"
#include "foundation/Keywords.h"

// What the settings of triggers and output share: words of remote clients and keys of state files.

constexpr TKeyword<int> TriggerPolarityNames[] = {{QLatin1StringView("NEG"), 0}, {QLatin1StringView("POS"), 1}};

inline const QString TriggerSection = QStringLiteral("ScannerModule");
inline const QString WindowSection = QStringLiteral("Network analyzer");

// A number outside 0..highest is damaged and counts as missing.
inline int ReadChoice(const TFastIni& ini, const QString& section, const QString& key, int def, int highest) {
    const int value = ini.ReadInteger(section, key, def);
    return value >= 0 && value <= highest ? value : def;
}
