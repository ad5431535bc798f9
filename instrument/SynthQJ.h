#pragma once

#include <array>
#include <cstdint>

#include "instrument/PointPlanner.h"

// What drives the output power or the attenuator of the QJ family; all but the last are for service.
enum class TQJMode : int { Constant, Meandr, Ramp, Standart };

// The constants of the QJ hardware, as its service form edits them. Frequencies in MHz, powers in dBm, delays in us.
struct TQJSettings {
    double IFAccuracy = 1e-6;  // allowed error of the heterodyne
    double MainIF = 1.29;
    double AlternativeIF = 1.14;
    int MeasureDelay = 0;
    int BackScanDelay = 0;
    int PortSwitchDelay = 0;

    double MinFrequency = 200;
    double MaxFrequency = 5500;
    double LowBand = 2200;  // from here on the upper band is switched in
    double MinPower = -20;
    double MaxPower = 10;
    double DefaultPower = 10;

    int CapShift = 0;    // added to every capacitor code, -20..20
    int ConstantRF = 0;  // output power codes, 0..31
    int ConstantLO = 25;
    int CodeShift = 0;    // added to ConstantRF, 0..31
    int ConstantAtt = 0;  // attenuator code, 0..127

    TQJMode PowerMode = TQJMode::Standart;
    TQJMode AttMode = TQJMode::Standart;
    std::array<int, 4> IFAmp = {0, 0, 1, 1};  // IF1 to IF4: 1 is +12 dB
    std::array<int, 2> PortAtt = {0, 0};      // ports 3 and 4, in steps of -6 dB, 0..3
    bool AltIF = true;                        // the alternative intermediate frequency is preferred

    // The defaults of a model; the two modes stay.
    void SetDefaults(int modelIndex);

    // Brings every value into its range.
    void Validate();
};

// The synthesizers of the QJ family. Frequencies are in MHz.
class TSynthQJ : public TPointPlanner {
public:
    explicit TSynthQJ(int modelIndex) { FSettings.SetDefaults(modelIndex); }

    const TQJSettings& Settings() const noexcept { return FSettings; }
    TStimulusLimits Limits() const override;

    // Of the main (0) or the alternative (1) mode.
    double GetIntermediateFrequency(int ifMode) const noexcept {
        return ifMode == 1 ? FSettings.AlternativeIF : FSettings.MainIF;
    }
    // How near a setting comes to the frequency; also the grid of the stimulus.
    double GetFrequencyAccuracy(double /*f*/) const noexcept { return 1e-6; }

private:
    TQJSettings FSettings;
};
