#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>

#include "instrument/PointPlanner.h"
#include "instrument/VcoTable.h"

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

// By TQJSynthSetting::RefIndex.
constexpr std::array<double, 2> QJReferenceTable = {80, 1280.0 / 13};

// Plans the synthesizers of the QJ family. Frequencies are in MHz. The points of a sweep are at the frequencies that
// the signal synthesizer really makes.
class TSynthQJ : public TPointPlanner {
public:
    explicit TSynthQJ(int modelIndex) : FModelIndex(modelIndex) { FSettings.SetDefaults(modelIndex); }

    const TQJSettings& Settings() const noexcept { return FSettings; }
    TStimulusLimits Limits() const override;

    // For procedures, which rebuild their points themselves: no event. They put the old settings back.
    void SetSettings(const TQJSettings& settings);
    // What a person has entered: brought into range, then in force everywhere.
    void ApplySettings(TQJSettings settings);

    // ---- One synthesizer

    // The setting for an output frequency, or none when it is out of reach. A band 1..7 is for tuning the oscillator:
    // its own frequency is given then, without divider and doubler. With band 0 the frequency decides.
    std::optional<TQJSynthSetting> CalcSignalSetting(int band, double f) const noexcept;
    std::optional<TQJSynthSetting> CalcHeterodyneSetting(int band, double f) const noexcept;
    // What a setting produces; 0 for one that the instrument does not know.
    static double SettingFrequency(const TQJSynthSetting& setting) noexcept;

    // Of the main (0) or the alternative (1) mode.
    double GetIntermediateFrequency(int ifMode) const noexcept {
        return ifMode == 1 ? FSettings.AlternativeIF : FSettings.MainIF;
    }
    // The mode for a received frequency. Some can be received well with one of the two only. Behind a converter nobody
    // can compare the two, and the factory data belong to the main one.
    int SelectIfMode(double f, bool converted = false) const noexcept;
    // How near a setting comes to the frequency; also the grid of the stimulus.
    static constexpr double FrequencyAccuracy = 1e-6;

    // ---- Adjustments

    // The codes that tune the two oscillators.
    const TVCO_CAL& SignalVcoTable() const noexcept { return FSignalVcoTable; }
    const TVCO_CAL& HeterodyneVcoTable() const noexcept { return FHeterodyneVcoTable; }
    // Begins with estimated codes, unless those in the tables were found with this instrument.
    void ResetVcoCalibration(uint32_t serial);
    // A point for each step of the signal's table, then one for each of the heterodyne's. The instrument answers with
    // the codes that it finds. Once all are stored, the bands meet where both sides can do it.
    std::shared_ptr<const TPointPlan> PlanVcoCalibration() const;
    void StoreVcoCode(int point, int code);
    void FinishVcoCalibration();

    // The same frequency many times, half of them in each mode, so that the receivers can be compared: the nearest one
    // that both receive well.
    std::shared_ptr<const TPointPlan> PlanStartupCalibration(double f) const;

protected:
    void PlanSettings(TPointPlan& plan) const override;

private:
    std::optional<TQJSynthSetting> CalcSetting(const TVCO_CAL& table, int band, double f,
                                               double tolerance) const noexcept;
    std::optional<TQJPointSetting> CalcPair(int band, int ifMode, const TPortFrequencies& at) const noexcept;

    int FModelIndex;
    TQJSettings FSettings;
    TVCO_CAL FSignalVcoTable, FHeterodyneVcoTable;
    uint32_t FVcoTableSerial = 0;
};
