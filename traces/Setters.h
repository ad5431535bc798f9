#pragma once

#include <cmath>
#include <type_traits>
#include <utility>

#include "foundation/TextConversions.h"

// What the setters of traces and channels have in common: they store a value and return whether it has changed. Only
// then is there anything to do.

template <class T>
bool Replace(T& field, std::type_identity_t<T> value) {
    if (field == value) return false;
    field = std::move(value);
    return true;
}

// Files and remote clients may send numbers outside the enumeration: they are ignored.
template <class T>
requires std::is_enum_v<T>
bool Choose(T& field, T value, T last) noexcept {
    return value >= T{} && value <= last && Replace(field, value);
}

// What is not a number is never stored. Nor is infinity, unless the limits replace it: files cannot hold it.
inline bool ReplaceNumber(double& field, double value) noexcept {
    return std::isfinite(value) && Replace(field, value);
}
inline bool ReplaceLimited(double& field, double value, double low, double high) noexcept {
    return !std::isnan(value) && Replace(field, Limit(value, low, high));
}

// Limits, targets and differences of responses stand as given, whatever the chart can show: a verdict must not go by
// another number. Infinity, which means no limit, becomes a number that files can hold.
inline bool ReplaceResponse(double& field, double value) noexcept {
    return ReplaceLimited(field, value, -1e300, 1e300);
}
