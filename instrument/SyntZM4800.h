#pragma once

#include <QCoroTask>
#include <array>
#include <cstdint>
#include <optional>

#include "instrument/FsZM4800.h"
#include "instrument/PointPlanner.h"

class TDevice;

// Where the source level of a point comes from; all but the first are for service.
enum class TLevelMode : int { StandartCalibration, ConstantCode, DACMeandr, DACRamp, AttMeandr, AttRamp };

// The constants of the ZM4800 hardware, as its service form edits them. Frequencies in MHz, powers in dBm, delays in
// us.
struct TZM4800Settings {
    double MinStep = 1e-6;     // grid of the stimulus
    double IFAccuracy = 3e-7;  // allowed error of the intermediate frequency
    double IntermediateFreq = 5.037;
    double ReferenceFreq = 20;
    double ReferenceCorrection = 0;
    bool ReferenceCorrectionOn = false;
    int ReferenceDivider = 2;

    double BackScanDelay = 0;
    double MeasureDelay = 80;
    double SwitchDelay = 250;

    double MinFrequency = 0.3;
    double MaxFrequency = 1300;
    double MinPower = -55;
    double MaxPower = 3;
    double DefaultPower = -10;

    // Service words of the four synthesizers: N low, W high; S signal, H heterodyne. Bits 0-2 M3:1, 3 U3, 4 U5,
    // 5-8 CP3:0 (charge pump), 9 T1, 10-13 T8:5. With TableCurrent the charge pump follows the frequency instead: one
    // code for each 100 MHz, from 1400 MHz in the low table and from 2300 MHz in the high one.
    uint32_t NBSWord = 0x70;
    uint32_t WBSWord = 0x3E60;
    uint32_t NBHWord = 0x70;
    uint32_t WBHWord = 0x3E60;
    bool TableCurrentNBS = true;
    bool TableCurrentWBS = true;
    bool TableCurrentNBH = true;
    bool TableCurrentWBH = true;
    std::array<int, 9> LowCurrentTable = {4, 5, 5, 5, 5, 5, 5, 5, 6};
    std::array<int, 6> HighCurrentTable = {2, 3, 3, 3, 4, 5};

    TLevelMode LevelMode = TLevelMode::StandartCalibration;
    int ConstantCode = 800;  // level codes, 0..4095
    int UpCode = 2000;
    int DownCode = 400;
    int AttenuatorBits = 0;  // 1: 16 dB, 2: 32 dB, 4: 8 dB

    bool MirrorIF2 = false;  // receives on the mirrored second intermediate frequency
    bool LowerLO = false;

    // How far the low synthesizers are moved, up to 600 MHz and above.
    double SignalShift1 = 20;
    double SignalShift2 = 20;
    double HeterodyneShift1 = 0;
    double HeterodyneShift2 = 0;

    // Spur tests: switch, clearance, highest orders. Tests 1 to 3 belong to a single channel, test 4 to both together.
    bool Spur1Off = false;
    double Spur1Limit = 0.5;
    int Spur1I = 5;
    int Spur1J = 6;

    bool Spur2Off = false;
    double Spur2Limit1 = 0.5;
    double Spur2Limit2 = 0.4;
    double Spur2Limit3 = 0.2;
    int Spur2I = 19;
    int Spur2J = 19;

    bool Spur3Off = false;
    double Spur3Limit = 0.03;
    int Spur3A = 1;
    int Spur3N = 5;
    int Spur3M = 5;

    bool Spur4Off = false;
    double Spur4Limit = 0.03;
    double Spur4B = 2200;
    int Spur4N = 4;
    int Spur4M = 7;
    int Spur4NN = 4;
    int Spur4MM = 7;
    int Spur4MN1 = 1;
    int Spur4MN2 = 1;

    // The settings of a fresh start.
    static TZM4800Settings ForModel(int modelIndex);

    // The defaults of a model; the shifts stay, they belong to the single instrument.
    void SetDefaults(int modelIndex);

    // Brings every value into its range.
    void Validate();
};

// Plans the synthesizers of the ZM4800 family. Frequencies are in MHz. For the main thread, but for what is const.
class TSyntZM4800 : public TPointPlanner {
public:
    struct TSynthChannel {
        double Tolerance;  // MHz; who retries a point may widen that of the signal channel
        TFS_ZM4800 Calculator;
    };

    TSynthChannel SignalChannel;
    TSynthChannel HeterodyneChannel;

    // Both must outlive the planner.
    TSyntZM4800(const TDevice& device, TSynthesizerBase& base);

    const TZM4800Settings& Settings() const noexcept { return FSettings; }
    TStimulusLimits Limits() const override;

    // Builds the tables that planning needs, without holding up the main thread, and fires OnTablesBuilt. No point can
    // be planned before. Does nothing for other families.
    QCoro::Task<> BuildTables();
    TEvent<> OnTablesBuilt;

    // For procedures, which rebuild their points themselves: no event. They put the old settings back.
    void SetSettings(const TZM4800Settings& settings);
    // What a person has entered: brought into range, then in force everywhere.
    void ApplySettings(TZM4800Settings settings);

    double GetReferenceFrequency() const noexcept;     // with the correction while it is on
    double GetIntermediateFrequency() const noexcept;  // of the second conversion in use
    // The correction is told in Hz at the comparison frequency, -1000..1000, whether or not it is on.
    double GetReferenceCorrection() const noexcept;
    void SetReferenceCorrection(double hz);
    void SetReferenceCorrectionState(bool on);

    // The setting of a channel for a frequency, or none. Retry 0 begins a series; another number, right after a
    // success, gives another setting than those before. The heterodyne is planned for its own frequency.
    std::optional<TSynthPairSetting> PlanSignalPoint(double f, int retry = 0) {
        return PlanSignalPoint(SignalChannel, f, retry);
    }
    std::optional<TSynthPairSetting> PlanHeterodynePoint(double f, int retry = 0) {
        return PlanHeterodynePoint(HeterodyneChannel, f, retry);
    }
    // The same with a copy of the channel: threads that have their own plan many points side by side.
    std::optional<TSynthPairSetting> PlanSignalPoint(TSynthChannel& channel, double f, int retry) const;
    std::optional<TSynthPairSetting> PlanHeterodynePoint(TSynthChannel& channel, double f, int retry) const;

    double LowSynthFrequency(const TSynthPairSetting& setting) const noexcept;
    double HighSynthFrequency(const TSynthPairSetting& setting) const noexcept;
    // The output of the channel, the high one minus the low one.
    double SettingFrequency(const TSynthPairSetting& setting) const noexcept;

    // The service words that go with a point.
    uint32_t SignalLowControlWord(const TSynthPairSetting& signal) const noexcept;
    uint32_t SignalHighControlWord(const TSynthPairSetting& signal) const noexcept;
    uint32_t HeterodyneLowControlWord(const TSynthPairSetting& heterodyne) const noexcept;
    uint32_t HeterodyneHighControlWord(const TSynthPairSetting& heterodyne) const noexcept;
    int GetAttenuatorCode() const noexcept { return FSettings.AttenuatorBits & 7; }

    TEvent<> OnChange;  // the reference correction or its switch has changed

protected:
    void PlanSettings(TPointPlan& plan) const override;

private:
    double CompareFrequency() const noexcept;  // Hz
    void Reconfigure();

    const TDevice& FDevice;
    TSynthesizerBase& FBase;
    TZM4800Settings FSettings;
};
