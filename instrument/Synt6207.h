#pragma once

#include <cstdint>

#include "instrument/PointPlanner.h"

// The constants of the 6207 hardware, as its service form edits them. Frequencies in Hz, powers in dBm, delays in ms.
struct T6207Settings {
    int RDivMin = 12;  // reference dividers that are tried, 1..8191
    int RDivMax = 12;
    double Delay1 = 1;     // settling time below 100 kHz
    double Delay2 = 0.2;   // below 10 MHz
    double Delay3 = 0.07;  // above
    double PortSwitchDelay = 10;

    double MixerLO1 = 2601093750;
    double MixerLO2 = 2600000000;
    double DownMixerBand = 1.2e9;  // lower frequencies come through the down-mixer
    double FilterSplit1 = 2.1e9;
    double FilterSplit2 = 3.45e9;
    double HeterodyneTolerance = 0.001;

    // Register words of the synthesizer chip, by the number of their page.
    uint32_t Register1 = 0x70300029;
    uint32_t Register2 = 0x8840030A;
    uint32_t Register4 = 0x8A1CE00C;
    uint32_t Register5 = 0x1E8EBE8D;
    uint32_t Register6 = 0x5471100E;

    double IFAccuracy = 0.5;
    double FrequencyStep = 1;
    double IntermediateFrequency = 312500;
    double MinFrequency = 20000;
    double MaxFrequency = 4.8e9;
    double MinPower = -55;
    double MaxPower = 5;
    double DefaultPower = 0;

    void SetDefaults(int modelIndex);
    void SetGeneralDefaults(int modelIndex);  // all but the register words
    void SetRegisterDefault(int page);        // 1, 2, 4, 5 or 6

    // Brings every value into its range.
    void Validate();
};

// Plans the synthesizers of the 6207 family. Its own frequencies are in Hz.
class TSynt6207 : public TPointPlanner {
public:
    explicit TSynt6207(int modelIndex) { FSettings.SetDefaults(modelIndex); }

    const T6207Settings& Settings() const noexcept { return FSettings; }
    TStimulusLimits Limits() const override;

    // For procedures, which rebuild their points themselves: no event. They put the old settings back.
    void SetSettings(const T6207Settings& settings);
    // What a person has entered: brought into range, then in force everywhere.
    void ApplySettings(T6207Settings settings);

    // Both synthesizers of a point, or none when nothing within 100 steps of the signal will do. What counts is the
    // distance between the two: the heterodyne moves with what the signal really is, `follows` times as far. With a
    // frequency offset the distance is seldom one that they can keep exactly, and `relaxed` allows for an error of
    // 0.15 Hz.
    std::optional<T6207PointSetting> PlanPair(double signal, double heterodyne, bool relaxed,
                                              double follows = 1) const noexcept;
    // What a setting produces.
    double SettingFrequency(const TPllSetting& setting) const noexcept;

    // Settling times in ticks of 5 us.
    int GetDelayBelow100kHz() const noexcept;
    int GetDelayBelow10MHz() const noexcept;
    int GetDelayAbove10MHz() const noexcept;

protected:
    void PlanSettings(TPointPlan& plan) const override;

private:
    T6207Settings FSettings;
};
