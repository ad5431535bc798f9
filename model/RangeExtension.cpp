#include <cmath>
#include <numbers>

#include "foundation/NumericHelpers.h"
#include "foundation/TextConversions.h"
#include "instrument/Instrument.h"
#include "model/Range.h"
#include "model/SetterRules.h"

// Port extension: moves the reference plane of a port outwards, through a line with delay and loss.

namespace {

constexpr double LeastDelay = 1e-15;  // s
constexpr double MostLoss = 100;      // dB, of the law through two points

bool IsZero(double value) noexcept {
    return std::abs(value) <= 1e-12;
}

// Loss in dB at f that grows with a power of the frequency, so that it passes through both points; l1 belongs to the
// lower frequency f1. Both losses count with the sign of the first.
double LossThroughTwoPoints(double f, double f1, double l1, double f2, double l2, double atDC) noexcept {
    if (l1 == 0 || l2 == 0) return atDC;
    const double exponent = std::log10(std::abs(l1 / l2)) / std::log10(f1 / f2);
    const double loss = std::pow(f / f1, exponent) * l1 + atDC;
    if (std::abs(loss) <= MostLoss) return loss;
    return std::copysign(MostLoss, l1);
}

}  // namespace

void TRange::ChangedExtension() {
    OnChange();
    if (FSettings.PortExtensionsEnabled) ReapplyFixtureSimulation();
}

template <class T>
void TRange::AssignExtension(std::array<T, 4>& values, T value) {
    T& stored = values[Selected()];
    if constexpr (std::is_same_v<T, double>) {
        if (SameValue(stored, value) || !std::isfinite(value)) return;
    } else if (stored == value) {
        return;
    }
    stored = value;
    ChangedExtension();
}

void TRange::SetPortExtensionsEnabled(bool value) {
    if (value == FSettings.PortExtensionsEnabled) return;
    FSettings.PortExtensionsEnabled = value;
    FAverageCounter = 0;
    OnChange();
    ReapplyFixtureSimulation();
}

double TRange::GetPortExtension(int p) const {
    return FSettings.Extension[PortIndex(p)];
}

void TRange::SetPortExtension(int p, double s) {
    double& extension = FSettings.Extension[PortIndex(p)];
    if (std::abs(extension - s) <= LeastDelay || !std::isfinite(s)) return;
    extension = s;
    ChangedExtension();
}

void TRange::SetExtSelectPort(int p) {
    Assign(FSettings.ExtSelectPort, Limit(p, 0, Facts().Ports - 1), TEffect::None);
}

void TRange::SetExtLoss1Enabled(bool value) {
    AssignExtension(FSettings.ExtLoss1Enabled, value);
}
void TRange::SetExtLoss2Enabled(bool value) {
    AssignExtension(FSettings.ExtLoss2Enabled, value);
}
void TRange::SetExtLoss1(double db) {
    AssignExtension(FSettings.ExtLoss1, db);
}
void TRange::SetExtLoss2(double db) {
    AssignExtension(FSettings.ExtLoss2, db);
}
void TRange::SetExtFreq1(double mhz) {
    AssignExtension(FSettings.ExtFreq1, mhz);
}
void TRange::SetExtFreq2(double mhz) {
    AssignExtension(FSettings.ExtFreq2, mhz);
}
void TRange::SetExtLossAtDC(double db) {
    AssignExtension(FSettings.ExtLossAtDC, db);
}

bool TRange::HasExtensionLoss(int port) const noexcept {
    const auto p = static_cast<size_t>(port);
    const TRangeSettings& s = FSettings;
    return !IsZero(s.ExtLossAtDC[p]) || (s.ExtLoss1Enabled[p] && s.ExtFreq1[p] > 0 && !IsZero(s.ExtLoss1[p])) ||
           (s.ExtLoss2Enabled[p] && s.ExtFreq2[p] > 0 && !IsZero(s.ExtLoss2[p]));
}

bool TRange::IsPortExtensionActive(int p) const noexcept {
    return FSettings.PortExtensionsEnabled &&
           (std::abs(FSettings.Extension[static_cast<size_t>(p)]) > LeastDelay || HasExtensionLoss(p));
}

std::optional<double> TRange::ExtensionLossFactor(int port, int i) const {
    if (!HasExtensionLoss(port)) return std::nullopt;
    const auto p = static_cast<size_t>(port);
    const double f = Points().Frequency[static_cast<size_t>(i)];
    const double atDC = FSettings.ExtLossAtDC[p];
    const double f1 = FSettings.ExtFreq1[p], l1 = FSettings.ExtLoss1[p];
    const double f2 = FSettings.ExtFreq2[p], l2 = FSettings.ExtLoss2[p];
    const bool first = FSettings.ExtLoss1Enabled[p] && f1 > 0, second = FSettings.ExtLoss2Enabled[p] && f2 > 0;

    double loss = atDC;
    if (first && second && !SameValue(f1, f2) && !IsZero(l2))
        loss = f1 < f2 ? LossThroughTwoPoints(f, f1, l1, f2, l2, atDC) : LossThroughTwoPoints(f, f2, l2, f1, l1, atDC);
    else if (first)
        loss += std::sqrt(f / f1) * l1;
    else if (second)
        loss += std::sqrt(f / f2) * l2;
    return std::pow(10, Limit(0.05 * loss, -308.0, 308.0));
}

void TRange::ApplyPortExtension(int i) {
    if (!FSettings.PortExtensionsEnabled) return;
    TFPoints& points = MutablePoints();
    const TModelFacts& facts = Instrument().Device.Facts();
    std::array<TComplex, 4> factors{1, 1, 1, 1};
    for (int port = 0; port < facts.Ports; ++port) {
        TComplex& factor = factors[static_cast<size_t>(port)];
        const double delay = FSettings.Extension[static_cast<size_t>(port)];
        if (std::abs(delay) > LeastDelay)
            factor = std::polar(1.0, 2 * std::numbers::pi * points.Frequency[static_cast<size_t>(i)] * 1e6 * delay);
        if (const auto loss = ExtensionLossFactor(port, i)) factor *= *loss;
    }
    for (const auto [r, s] : facts.MeasuredPairs)
        if (points.Result.Has(r, s))
            points.Result.Set(
                r, s, i, points.Result.At(r, s, i) * factors[static_cast<size_t>(r)] * factors[static_cast<size_t>(s)]);
}
