#include "model/FixtParam.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "model/Intervals.h"

namespace {

constexpr TComplex NoValue = 1e-8;

void Assign(std::vector<TComplex>& column, std::span<const TComplex> values) {
    column.assign(values.begin(), values.end());
}

}  // namespace

void TFixtParam::Clear() noexcept {
    FFrequencies.clear();
    FHighest.clear();
    for (auto* column : {&FS11, &FS21, &FS12, &FS22}) column->clear();
}

int TFixtParam::PointCount() const noexcept {
    const size_t n = FFrequencies.size();
    const bool whole = FTwoPort ? FS11.size() == n && FS21.size() == n && FS12.size() == n && FS22.size() == n
                                : FS11.size() == n || FS22.size() == n;
    return whole ? static_cast<int>(n) : 0;
}

void TFixtParam::SetFrequencies(std::span<const double> hz) {
    FFrequencies.resize(hz.size());
    std::transform(hz.begin(), hz.end(), FFrequencies.begin(), [](double f) { return f * 1e-6; });
    FHighest.clear();
    if (std::is_sorted(FFrequencies.begin(), FFrequencies.end())) return;
    FHighest = FFrequencies;
    FHighest[0] = std::numeric_limits<double>::lowest();  // below every search
    for (size_t i = 2; i < FHighest.size(); ++i) FHighest[i] = std::max(FHighest[i], FHighest[i - 1]);
}

void TFixtParam::SetOnePortData(std::span<const double> hz, std::span<const TComplex> values, bool intoS22) {
    std::vector<TComplex>& target = intoS22 ? FS22 : FS11;
    std::vector<TComplex> other = std::move(intoS22 ? FS11 : FS22);
    Clear();
    (intoS22 ? FS11 : FS22) = std::move(other);
    FTwoPort = false;
    if (hz.size() < 2 || values.size() != hz.size()) return;
    SetFrequencies(hz);
    Assign(target, values);
}

void TFixtParam::SetTwoPortData(std::span<const double> hz, std::span<const TComplex> s11,
                                std::span<const TComplex> s21, std::span<const TComplex> s12,
                                std::span<const TComplex> s22) {
    Clear();
    FTwoPort = true;
    const size_t n = hz.size();
    if (n < 2 || s11.size() != n || s21.size() != n || s12.size() != n || s22.size() != n) return;
    SetFrequencies(hz);
    Assign(FS11, s11);
    Assign(FS21, s21);
    Assign(FS12, s12);
    Assign(FS22, s22);
}

// The last interval whose first point, or one before it, lies at or below the frequency.
TFixtParam::TPlace TFixtParam::Find(double mhz) const noexcept {
    return PlaceIn(static_cast<size_t>(FindInterval(SearchGrid(), mhz)), mhz);
}

TFixtParam::TPlace TFixtParam::PlaceIn(size_t interval, double mhz) const noexcept {
    const double low = FFrequencies[interval], width = FFrequencies[interval + 1] - low;
    return {interval, interval + 1, std::abs(width) <= 1e-15 ? 0 : (mhz - low) / width};
}

std::vector<TComplex> TFixtParam::ColumnAt(const std::vector<TComplex>& column, std::span<const double> mhz) const {
    std::vector<TComplex> values(mhz.size(), NoValue);
    if (FFrequencies.size() < 2) return values;
    int interval = 0;
    for (size_t i = 0; i < mhz.size(); ++i) {
        interval = WalkToInterval(SearchGrid(), interval, mhz[i]);
        values[i] = At(column, PlaceIn(static_cast<size_t>(interval), mhz[i]));
    }
    return values;
}

TTwoPort TFixtParam::InterpolateTwoPort(double mhz) const noexcept {
    if (FFrequencies.size() < 2) return {NoValue, NoValue, NoValue, NoValue};
    const TPlace place = Find(mhz);
    if (!FTwoPort) return {At(FS11, place), 0, 0, 0};
    return {At(FS11, place), At(FS21, place), At(FS12, place), At(FS22, place)};
}

TComplex TFixtParam::InterpolateOnePort(double mhz, bool useS22) const noexcept {
    if (FFrequencies.size() < 2) return NoValue;
    return At(useS22 && !FS22.empty() ? FS22 : FS11, Find(mhz));
}

TComplex TFixtParam::At(const std::vector<TComplex>& column, const TPlace& place) noexcept {
    if (column.size() <= place.Upper) return NoValue;
    if (place.T == 0) return column[place.Lower];
    return InterpolateComplexPolar(column[place.Lower], column[place.Upper], place.T);
}
