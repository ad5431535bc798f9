#pragma once

#include <QDateTime>
#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "model/CalRange.h"

// What the factory has measured for an instrument of the ZM4800 or the QJ family. Frequencies in MHz, powers in dBm,
// what a receiver shows in dB.

// What the source is set to for a power. ZM4800: code of the level DAC, 0..4095, and bits of the attenuator. QJ: output
// power code, 0..31, and attenuator code, 0..127.
struct TSourceSetting {
    int Level = 0;
    int Attenuator = 0;

    bool operator==(const TSourceSetting&) const = default;
};

// The codes with which a power table of the ZM4800 family is measured: those of the level DAC in rising order, and the
// attenuator's bits for 0, 8, 16 to 56 dB.
using TLevelCodes = std::array<int, 11>;
const TLevelCodes& LevelCodeTable(int modelIndex) noexcept;
constexpr std::array<int, 8> AttenuatorCodeTable = {0, 4, 1, 5, 2, 6, 3, 7};

struct TPowerCalPoint {
    float Frequency = 0;
    // With the middle level code and no attenuation.
    float Power = 0;
    float ReceiverLevel = 0;
    // With each attenuation and each level code.
    std::array<std::array<float, 11>, 8> StepPower{};
};

// The code of the attenuator with which a table of the QJ family is measured. Higher ones attenuate more.
constexpr int QJReferenceAttenuator = 2;

struct TQJv1PowerCalPoint {
    double Frequency = 0;
    // With Code.
    float Power = 0;
    float ReceiverLevel = 0;
    // What the receiver shows with the next codes.
    float UpperLevel = 0;
    float LowerLevel = 0;
    float StepSize = 0.25;  // of the attenuator, dB
    uint8_t Code = 0;
    uint8_t UpperCode = 0;
    uint8_t LowerCode = 0;
};

// Empty until it has been read: every answer is neutral then.
struct TFactoryData {
    // Error terms of the instrument itself; null without factory calibration.
    std::shared_ptr<const TCalRange> ErrorTerms;

    // Ascending by frequency. Only the table of the instrument's family has records.
    std::vector<TPowerCalPoint> PowerTable;
    TLevelCodes LevelCodes = LevelCodeTable(0);  // with which PowerTable was measured
    std::vector<TQJv1PowerCalPoint> QJPowerTable;
    QDateTime PowerCalDate;  // when the table was measured; invalid when it is not known

    // QJ family: what brings readings at the alternative intermediate frequency to those at the main one. Receivers of
    // the reference, of the port that drives, of ports 3 and 4.
    std::array<TComplex, 4> AlternativeIfFactors = {1, 1, 1, 1};

    // There is no usable power table.
    bool PowerCalFailed() const noexcept;

    // The linear factor from what a receiver shows to the power at its port.
    double PowerCorrectionFactorAt(double f) const noexcept;

    // The setting for a power at a frequency; none without data for it.
    std::optional<TSourceSetting> SourcePowerSettingAt(double power, double f) const noexcept;

    // QJ family: the power that the attenuator leaves over, with the table's own level codes; none without data for it.
    // Half a code lies between two.
    std::optional<double> QJSourcePowerAt(double attenuator, double f) const noexcept;
};
