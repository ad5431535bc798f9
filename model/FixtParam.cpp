#include "model/FixtParam.h"

#include <algorithm>
#include <cmath>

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
    // The first point is below every search.
    FHighest = FFrequencies;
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

// The upper point is the first but one, or the first after it that lies above the frequency, or the last.
TFixtParam::TPlace TFixtParam::Find(double mhz) const noexcept {
    const std::vector<double>& highest = FHighest.empty() ? FFrequencies : FHighest;
    const auto upper =
        static_cast<size_t>(std::upper_bound(highest.begin() + 1, highest.end() - 1, mhz) - highest.begin());
    const double low = FFrequencies[upper - 1], width = FFrequencies[upper] - low;
    return {upper - 1, upper, std::abs(width) <= 1e-15 ? 0 : (mhz - low) / width};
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
