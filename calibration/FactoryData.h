#pragma once

#include <memory>
#include <optional>

#include "model/CalRange.h"

// Level code and attenuator code of a source.
struct TSourceSetting {
    int Level = 0;       // 0..4095
    int Attenuator = 0;  // 0..7
};

// What the factory has measured for the connected instrument. Empty until it has been read: every answer is neutral
// then.
struct TFactoryData {
    // Error terms of the instrument itself; null without factory calibration.
    std::unique_ptr<TCalRange> ErrorTerms;

    // There is no usable power table.
    bool PowerCalFailed() const noexcept { return true; }

    // Linear receiver factor at a frequency, MHz.
    double PowerCorrectionFactorAt(double /*f*/) const noexcept { return 1; }

    // Codes for a power, dBm, at a frequency, MHz; none without a power table.
    std::optional<TSourceSetting> SourcePowerSettingAt(double /*power*/, double /*f*/) const noexcept {
        return std::nullopt;
    }
};
