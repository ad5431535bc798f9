#pragma once

#include <QString>
#include <array>
#include <optional>
#include <vector>

#include "foundation/ComplexMaths.h"
#include "model/FixtParam.h"
#include "model/Points.h"
#include "model/RangeSettings.h"

class TCalKitsModule;

// What happens to a network at its port: it is taken away from there, or added.
enum class TNetworkUse { Deembedding, Embedding };

// What follows the correction of a measured point, as the channel's settings say: port extension, conversion of the
// port impedances, fixture networks. Ports count from 0.
class TFixtureSimulation {
public:
    // Both must outlive it.
    TFixtureSimulation(const TRangeSettings& settings, const TCalKitsModule& kits) noexcept
        : FSettings(settings), FKits(kits) {}

    // Reads the network of a port; without it when that fails.
    bool ReadNetwork(TNetworkUse use, int p, const QString& fileName);
    const TFixtParam& Network(TNetworkUse use, int p) const noexcept { return At(use, p).Data; }
    void TakeNetworks(const TFixtureSimulation& other);

    // Whether the settings have an effect on the port.
    bool IsZConversionActive(int p) const noexcept;
    bool IsNetworkActive(TNetworkUse use, int p) const noexcept;

    // Turns the results of a point, which are its corrected values, into the final ones.
    void Apply(TFPoints& points, int i);
    // To be called when the points have other frequencies.
    void ForgetPoints() noexcept;

private:
    struct TNetwork {
        TFixtParam Data;
        std::vector<TMatrix2x2> Factors;  // for the transfer matrix of each point; made when first needed
    };
    const TNetwork& At(TNetworkUse use, int p) const noexcept {
        return FNetworks[static_cast<size_t>(use)][static_cast<size_t>(p)];
    }
    TNetwork& At(TNetworkUse use, int p) noexcept { return const_cast<TNetwork&>(std::as_const(*this).At(use, p)); }

    bool HasExtensionLoss(int p) const noexcept;
    // In parts of the amplitude, to make up for the loss of a port.
    double ExtensionGain(int p, double mhz) const noexcept;
    void ExtendPorts(TFPoints& points, int i) const;
    void ConvertImpedances(TFPoints& points, int i) const;
    void ApplyNetworks(TFPoints& points, int i);
    const TMatrix2x2& NetworkFactor(TNetworkUse use, int p, const TFPoints& points, int i);

    const TRangeSettings& FSettings;
    const TCalKitsModule& FKits;
    std::array<std::array<TNetwork, 4>, 2> FNetworks;
};
