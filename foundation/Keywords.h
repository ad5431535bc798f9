#pragma once

#include <QString>
#include <cstddef>
#include <optional>
#include <type_traits>

#include "foundation/Errors.h"

// The words by which remote clients and files name the values of a setting. A text stands for the first word of the
// table that it begins with, in any letter case: "imp" and "IMPEDANCE" both mean "IMP".
template <class T>
struct TKeyword {
    QLatin1StringView Word;
    T Value;
};

template <class T, size_t N>
std::optional<T> FindKeyword(const TKeyword<T> (&table)[N], const QString& text) {
    for (const TKeyword<T>& keyword : table)
        if (text.startsWith(keyword.Word, Qt::CaseInsensitive)) return keyword.Value;
    return std::nullopt;
}

// The same where another text is an error of the client.
template <class T, size_t N>
T ParseKeyword(const TKeyword<T> (&table)[N], const QString& text, TErrorKind error) {
    const std::optional<T> value = FindKeyword(table, text);
    if (!value) throw TAbortError(error);
    return *value;
}

// The first word of a value; empty when it has none.
template <class T, size_t N>
QString KeywordOf(const TKeyword<T> (&table)[N], std::type_identity_t<T> value) {
    for (const TKeyword<T>& keyword : table)
        if (keyword.Value == value) return keyword.Word;
    return {};
}
