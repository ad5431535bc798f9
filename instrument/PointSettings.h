#pragma once

#include <array>
#include <cstdint>
#include <variant>
#include <vector>

// What the synthesizers are set to at one point, a record for each family of analyzers. The planners fill the records,
// the command frames carry their words.

// One frequency channel of the ZM4800 family: reference divider, INT, FRAC, MOD and reference doubler of its two
// synthesizers.
struct TSynthPairSetting {
    int LowR = 0;
    int LowInt = 0;
    int LowFrac = 0;
    int LowMod = 0;
    int LowDoubler = 0;
    int HighR = 0;
    int HighInt = 0;
    int HighFrac = 0;
    int HighMod = 0;
    int HighDoubler = 0;

    bool operator==(const TSynthPairSetting&) const = default;
};

struct TZM4800PointSetting {
    TSynthPairSetting SignalPair, HeterodynePair;
};

// The bits of TPllSetting::Flags.
namespace PllFlag {
constexpr uint8_t ShiftedIF = 0x01;    // the receiver works at the other intermediate frequency
constexpr uint8_t Below10MHz = 0x08;   // needs time to settle
constexpr uint8_t SecondMixer = 0x10;  // MixerLO2 is chosen, else MixerLO1
constexpr uint8_t Below282kHz = 0x20;  // needs more
}  // namespace PllFlag

// One synthesizer of the 6207 family.
struct TPllSetting {
    int32_t Word = 0;             // fraction in units of 2^-25, one less than it stands for
    std::array<int, 2> Values{};  // reference divider, whole part
    uint8_t Flags = 0;            // PllFlag
    // Bits 0-1 output divider and 2-3 feedback divider, both as powers of two; 4 prescaler 8 in place of 4; 5-7 output
    // filter, from 4 on with the down-mixer.
    uint8_t Dividers = 0;
    uint8_t Extra = 0;

    bool operator==(const TPllSetting&) const = default;
};

struct T6207PointSetting {
    std::array<TPllSetting, 2> Pll;  // signal, heterodyne
};

// One synthesizer of the QJ family.
struct TQJSynthSetting {
    uint16_t Int = 0;     // the oscillator is (Int + Frac / Mod) * Factor times the reference
    uint16_t Factor = 0;  // 2, or 4 with the doubler
    uint32_t Frac = 0;
    uint32_t Mod = 0;
    uint8_t Doubler = 0;      // 2 while the output is doubled, else 1
    uint8_t DividerCode = 0;  // index into QJOutputDividers
    uint8_t DividerOn = 0;
    uint8_t Band = 0;     // of the oscillator, 1..7
    uint8_t CapCode = 0;  // tunes it within the band, 0..183
    uint8_t RefIndex = 0;
    uint8_t HighBand = 0;  // from TQJSettings::LowBand on

    bool operator==(const TQJSynthSetting&) const = default;
};

struct TQJPointSetting {
    TQJSynthSetting QJSignal, QJHeterodyne;
    int QJIfMode = 0;
};

// The records of all points of a list. Empty when nothing can be planned: for a model without a planner, and before its
// tables are built.
using TPointSettings =
    std::variant<std::vector<TZM4800PointSetting>, std::vector<T6207PointSetting>, std::vector<TQJPointSetting>>;
