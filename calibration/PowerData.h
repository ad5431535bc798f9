#pragma once

#include <QByteArrayView>
#include <array>
#include <cstdint>
#include <memory>
#include <vector>

// The factory power calibration of the 6207 family as it is worked with: all that does not depend on the wanted power
// is computed once.

// How the power changes with the code of the level DAC, at one frequency and one step of the attenuator.
struct TDacCurve {
    // The parabola y = Square c^2 + Slope c: c is the change of the code, y the power ratio less 1. Where it has no
    // solution, straight lines between the measured points take its place.
    double Square = 0, Slope = 0;
    size_t Count = 0;
    std::array<double, 4> Codes{}, Ratios{};
    // Where the curve begins, seen from the reference code: a change of the code and its power ratio.
    double Origin = 0, OriginRatio = 1;

    // The change of the code for a power ratio; not finite when there is none.
    double CodeFor(double ratio) const noexcept;
};

// The first 68 bytes of the power calibration.
struct TPowerHeader {
    int AttenuatorType = 6;  // 1..6
    int GridType = 0;
    double MaxFrequency = 0;  // Hz
    double BaseLevel = 0;     // dBm
    int LevelCount = 0;
    int DacLevelCount = 0;
    int ReferenceCode = 1024;
    bool HasPort1 = false;  // there are data of it
};

struct TPowerData {
    TPowerHeader Header;
    std::vector<double> Grid;  // Hz

    // With the reference code, for each frequency the power at all steps of the attenuator. Empty when only the
    // receiver's part is good.
    std::vector<double> Powers;
    // For each frequency the curves of those steps for which they were measured, ascending.
    std::vector<int> CurveLevels;
    std::vector<TDacCurve> Curves;
    // Attenuator type 4: those of the last of them towards less power.
    std::vector<TDacCurve> LowCurves;
    // The highest measured change of the code, at step 0 and at the others.
    std::array<int, 2> MostCodes{};

    std::vector<double> Receiver;  // correction for each frequency, dB; may be missing
};

constexpr int LowestDacCode(int attenuatorType) noexcept {
    return attenuatorType >= 5 ? 100 : 0;
}
