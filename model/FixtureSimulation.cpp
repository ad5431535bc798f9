#include "model/FixtureSimulation.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "foundation/NumericHelpers.h"
#include "foundation/TextConversions.h"
#include "instrument/Instrument.h"
#include "model/CalKits.h"
#include "model/SetterRules.h"

namespace {

constexpr double MostLoss = 100;  // dB, of the law through two points

bool IsZero(double value) noexcept {
    return std::abs(value) <= 1e-12;
}

// Loss in dB at f that grows with a power of the frequency, so that it passes through both points; l1 belongs to the
// lower frequency f1. Both losses count with the sign of the first.
double LossThroughTwoPoints(double f, double f1, double l1, double f2, double l2, double atDC) noexcept {
    if (l1 == 0 || l2 == 0) return atDC;
    // Steeper laws than doubles can hold come from points that lie next to each other: no loss where it falls.
    const double exponent = std::log10(std::abs(l1 / l2)) / std::log10(f1 / f2);
    const double loss = exponent < -308 ? atDC : std::pow(f / f1, std::min(exponent, 308.0)) * l1 + atDC;
    if (std::abs(loss) <= MostLoss) return loss;
    return std::copysign(MostLoss, l1);
}

// Only S11 and S21 are measured, so that S12 counts as 1 and S22 as 0.
TMatrix2x2 Measured(const TPairColumns& results, int i) noexcept {
    return {{results.At(0, 0, i), 1, results.At(1, 0, i), 0}};
}

void Store(TPairColumns& results, int i, const TMatrix2x2& s) {
    results.Set(0, 0, i, s(0, 0));
    results.Set(1, 0, i, s(1, 0));
}

}  // namespace

bool TFixtureSimulation::ReadNetwork(TNetworkUse use, int p, const QString& fileName) {
    TNetwork& network = At(use, p);
    network.Factors.clear();
    return network.Data.ReadTouchstone2Port(fileName);
}

void TFixtureSimulation::TakeNetworks(const TFixtureSimulation& other) {
    FNetworks = other.FNetworks;
    ForgetPoints();
}

void TFixtureSimulation::ForgetPoints() noexcept {
    for (auto& networks : FNetworks)
        for (TNetwork& network : networks) network.Factors.clear();
}

void TFixtureSimulation::Apply(TFPoints& points, int i) {
    if (FSettings.PortExtensionsEnabled) ExtendPorts(points, i);
    if (FSettings.FOMState || !FKits.Instrument().Device.Facts().FixtureSimulation) return;
    ConvertImpedances(points, i);
    ApplyNetworks(points, i);
}

// ---- Port extension: moves the reference plane of a port outwards, through a line with delay and loss

bool TFixtureSimulation::HasExtensionLoss(int port) const noexcept {
    const auto p = static_cast<size_t>(port);
    const TRangeSettings& s = FSettings;
    return !IsZero(s.ExtLossAtDC[p]) || (s.ExtLoss1Enabled[p] && s.ExtFreq1[p] > 0 && !IsZero(s.ExtLoss1[p])) ||
           (s.ExtLoss2Enabled[p] && s.ExtFreq2[p] > 0 && !IsZero(s.ExtLoss2[p]));
}

double TFixtureSimulation::ExtensionGain(int port, double f) const noexcept {
    if (!HasExtensionLoss(port)) return 1;
    const auto p = static_cast<size_t>(port);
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

void TFixtureSimulation::ExtendPorts(TFPoints& points, int i) const {
    const TModelFacts& facts = FKits.Instrument().Device.Facts();
    const double f = points.Frequency[static_cast<size_t>(i)];
    std::array<TComplex, 4> factors{1, 1, 1, 1};
    for (int port = 0; port < facts.Ports; ++port) {
        TComplex& factor = factors[static_cast<size_t>(port)];
        const double delay = FSettings.Extension[static_cast<size_t>(port)];
        if (std::abs(delay) > LeastExtension) factor = std::polar(1.0, 2 * std::numbers::pi * f * 1e6 * delay);
        factor *= ExtensionGain(port, f);
    }
    for (const auto [r, s] : facts.MeasuredPairs)
        if (points.Result.Has(r, s))
            points.Result.Set(
                r, s, i, points.Result.At(r, s, i) * factors[static_cast<size_t>(r)] * factors[static_cast<size_t>(s)]);
}

// ---- Impedance conversion

bool TFixtureSimulation::IsZConversionActive(int p) const noexcept {
    return !FSettings.FOMState && FSettings.ZConvEnabled &&
           !SameValue(FSettings.ZConvValue[static_cast<size_t>(p)], FKits.SystemZ0());
}

// M = A^-1 (S - R) (1 - R S)^-1 A with the diagonal matrices R = (Z - Z0) / (Z + Z0) and A = 2 sqrt(Z Z0) / (Z + Z0).
void TFixtureSimulation::ConvertImpedances(TFPoints& points, int i) const {
    if (!IsZConversionActive(0) && !IsZConversionActive(1)) return;
    const double z0 = FKits.SystemZ0(), z1 = FSettings.ZConvValue[0], z2 = FSettings.ZConvValue[1];
    const TMatrix2x2 r{{(z1 - z0) / (z1 + z0), 0, 0, (z2 - z0) / (z2 + z0)}};
    const double a1 = 2 * std::sqrt(z0 * z1) / (z0 + z1), a2 = 2 * std::sqrt(z0 * z2) / (z0 + z2);
    const TMatrix2x2 a{{a1, 0, 0, a2}}, inverseOfA{{1 / a1, 0, 0, 1 / a2}}, one{{1, 0, 0, 1}};
    const TMatrix2x2 s = Measured(points.Result, i);
    Store(points.Result, i, inverseOfA * ((s - r) * Invert(one - r * s)) * a);
}

// ---- Fixture networks

bool TFixtureSimulation::IsNetworkActive(TNetworkUse use, int p) const noexcept {
    const auto& enabled = use == TNetworkUse::Deembedding ? FSettings.DeembEnabled : FSettings.EmbEnabled;
    return !FSettings.FOMState && enabled[static_cast<size_t>(p)] && Network(use, p).PointCount() > 0;
}

const TMatrix2x2& TFixtureSimulation::NetworkFactor(TNetworkUse use, int p, const TFPoints& points, int i) {
    TNetwork& network = At(use, p);
    if (network.Factors.empty()) {
        network.Factors.reserve(points.Frequency.size());
        for (const TTwoPort& n : network.Data.TwoPortAt(points.Frequency)) {
            const TMatrix2x2 t = SToTMatrix({{n.S11, n.S12, n.S21, n.S22}});
            network.Factors.push_back(use == TNetworkUse::Deembedding ? Invert(t) : t);
        }
    }
    return network.Factors[static_cast<size_t>(i)];
}

// The networks of port 1 stand before the measured one in the chain, those of port 2 after it. What is taken away lies
// next to it, what is added outside.
void TFixtureSimulation::ApplyNetworks(TFPoints& points, int i) {
    using enum TNetworkUse;
    const auto active = [this](int p) { return IsNetworkActive(Deembedding, p) || IsNetworkActive(Embedding, p); };
    if (!active(0) && !active(1)) return;
    TMatrix2x2 t = SToTMatrix(Measured(points.Result, i));
    for (const TNetworkUse use : {Deembedding, Embedding}) {
        if (IsNetworkActive(use, 0)) t = NetworkFactor(use, 0, points, i) * t;
        if (IsNetworkActive(use, 1)) t = t * NetworkFactor(use, 1, points, i);
    }
    Store(points.Result, i, TToSMatrix(t));
}
