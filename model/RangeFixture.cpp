#include <cmath>

#include "foundation/NumericHelpers.h"
#include "foundation/TextConversions.h"
#include "model/Range.h"
#include "model/SetterRules.h"

// Conversion of the port impedances, and networks that are taken away from or added to the ports. For two ports: only
// S11 and S21 are measured, so S12 counts as 1 and S22 as 0.

namespace {

TMatrix2x2 Measured(const TPairColumns& results, int i) noexcept {
    return {{results.At(0, 0, i), 1, results.At(1, 0, i), 0}};
}

void Store(TPairColumns& results, int i, const TMatrix2x2& s) {
    results.Set(0, 0, i, s(0, 0));
    results.Set(1, 0, i, s(1, 0));
}

TFixtRange BuildFixtureGrid(const TFPoints& points, const TFixtParam& network) {
    TFixtRange grid;
    grid.reserve(points.Frequency.size());
    for (const double f : points.Frequency) {
        const TTwoPort s = network.InterpolateTwoPort(f);
        grid.push_back({f, s.S11, s.S21, s.S12, s.S22});
    }
    return grid;
}

}  // namespace

void TRange::SetZConversionEnabled(bool value) {
    if (value == FSettings.ZConvEnabled) return;
    FSettings.ZConvEnabled = value;
    ReapplyFixtureSimulation();
    OnChange();
}

double TRange::GetZConversionImpedance(int p) const {
    return FSettings.ZConvValue[PortIndex(p)];
}

void TRange::SetZConversionImpedance(int p, double ohm) {
    double& impedance = FSettings.ZConvValue[PortIndex(p)];
    ohm = Limit(ohm, LeastImpedance, MostImpedance);
    if (SameValue(ohm, impedance)) return;
    impedance = ohm;
    if (FSettings.ZConvEnabled) ReapplyFixtureSimulation();
    OnChange();
}

void TRange::SwitchNetwork(bool& enabled, bool value) {
    if (value == enabled) return;
    enabled = value;
    ReapplyFixtureSimulation();
    OnChange();
}

void TRange::SetDeembeddingEnabled(int port, bool value) {
    const size_t p = PortIndex(port);
    SwitchNetwork(FSettings.DeembEnabled[p], value && FDeembNetwork[p].PointCount() > 0);
}

void TRange::SetEmbeddingEnabled(int port, bool value) {
    const size_t p = PortIndex(port);
    SwitchNetwork(FSettings.EmbEnabled[p], value && FEmbNetwork[p].PointCount() > 0);
}

bool TRange::LoadDeembeddingFile(int port, const QString& name) {
    const size_t p = PortIndex(port);
    FDeembGrid[p].clear();
    const bool read = FDeembNetwork[p].ReadTouchstone2Port(name);
    FSettings.DeembFile[p] = read ? name : QString();
    return read;
}

bool TRange::LoadEmbeddingFile(int port, const QString& name) {
    const size_t p = PortIndex(port);
    FEmbGrid[p].clear();
    const bool read = FEmbNetwork[p].ReadTouchstone2Port(name);
    FSettings.EmbFile[p] = read ? name : QString();
    return read;
}

bool TRange::SetDeembeddingFileName(int port, const QString& name) {
    const bool read = LoadDeembeddingFile(port, name);
    FSettings.DeembEnabled[PortIndex(port)] = read;
    ReapplyFixtureSimulation();
    OnChange();
    return read;
}

bool TRange::SetEmbeddingFileName(int port, const QString& name) {
    const bool read = LoadEmbeddingFile(port, name);
    FSettings.EmbEnabled[PortIndex(port)] = read;
    ReapplyFixtureSimulation();
    OnChange();
    return read;
}

bool TRange::IsZConversionActive(int p) const noexcept {
    return !FSettings.FOMState && FSettings.ZConvEnabled &&
           !SameValue(FSettings.ZConvValue[static_cast<size_t>(p)], FKits.SystemZ0());
}

bool TRange::IsDeembeddingActive(int port) const noexcept {
    const auto p = static_cast<size_t>(port);
    return !FSettings.FOMState && FSettings.DeembEnabled[p] && FDeembNetwork[p].PointCount() > 0;
}

bool TRange::IsEmbeddingActive(int port) const noexcept {
    const auto p = static_cast<size_t>(port);
    return !FSettings.FOMState && FSettings.EmbEnabled[p] && FEmbNetwork[p].PointCount() > 0;
}

// M = A^-1 (S - R) (1 - R S)^-1 A with the diagonal matrices R = (Z - Z0) / (Z + Z0) and A = 2 sqrt(Z Z0) / (Z + Z0).
void TRange::ApplyZConversion(int i) {
    if (!Facts().FixtureSimulation || (!IsZConversionActive(0) && !IsZConversionActive(1))) return;
    const double z0 = FKits.SystemZ0(), z1 = FSettings.ZConvValue[0], z2 = FSettings.ZConvValue[1];
    const TMatrix2x2 r{{(z1 - z0) / (z1 + z0), 0, 0, (z2 - z0) / (z2 + z0)}};
    const double a1 = 2 * std::sqrt(z0 * z1) / (z0 + z1), a2 = 2 * std::sqrt(z0 * z2) / (z0 + z2);
    const TMatrix2x2 a{{a1, 0, 0, a2}}, inverseOfA{{1 / a1, 0, 0, 1 / a2}}, one{{1, 0, 0, 1}};
    TPairColumns& results = MutablePoints().Result;
    const TMatrix2x2 s = Measured(results, i);
    Store(results, i, inverseOfA * ((s - r) * Invert(one - r * s)) * a);
}

// The networks of port 1 stand before the measured one in the chain, those of port 2 after it. What is taken away lies
// next to it, what is added outside.
void TRange::ApplyFixtureNetworks(int i) {
    if (!Facts().FixtureSimulation) return;
    const auto active = [this](int p) { return IsDeembeddingActive(p) || IsEmbeddingActive(p); };
    if (!active(0) && !active(1)) return;
    TFPoints& points = MutablePoints();
    const auto factor = [&](TFixtRange& grid, const TFixtParam& network) {
        if (grid.empty()) grid = BuildFixtureGrid(points, network);
        const TFixtPoint& n = grid[static_cast<size_t>(i)];
        return SToTMatrix({{n.S11, n.S12, n.S21, n.S22}});
    };
    TMatrix2x2 t = SToTMatrix(Measured(points.Result, i));
    if (IsDeembeddingActive(0)) t = Invert(factor(FDeembGrid[0], FDeembNetwork[0])) * t;
    if (IsDeembeddingActive(1)) t = t * Invert(factor(FDeembGrid[1], FDeembNetwork[1]));
    if (IsEmbeddingActive(0)) t = factor(FEmbGrid[0], FEmbNetwork[0]) * t;
    if (IsEmbeddingActive(1)) t = t * factor(FEmbGrid[1], FEmbNetwork[1]);
    Store(points.Result, i, TToSMatrix(t));
}
