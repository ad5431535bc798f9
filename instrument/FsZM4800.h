#pragma once

#include <bitset>

#include "instrument/SynthesizerBase.h"

class TDevice;
struct TZM4800Settings;

// Finds the setting of one frequency channel of the ZM4800 family. The channel's output is the difference of two
// synthesizers, the high one minus the low one; each runs at (INT + FRAC / MOD) times the comparison frequency.
// Frequencies are in Hz.
//
// Many settings fit one frequency. The order of the search decides which of them the instrument gets: keep it, so that
// a sweep is always set up as it was when the instrument was calibrated.
class TFS_ZM4800 {
public:
    TFS_ZM4800(const TDevice& device, const TZM4800Settings& settings)
    noexcept : FDevice(device), FSettings(settings) {}

    // Takes the tables, which must outlive the calculator. Not ready, and finding nothing, until they are built.
    // A call that changes nothing keeps the exclusions of a series under way.
    void Configure(const TSynthesizerBase& base, double ifHz, double divider, double compareHz);
    bool Ready() const noexcept { return FReady; }

    // Searches a setting whose difference lies within the tolerance and that has no spur near the wanted or the
    // intermediate frequency. `shiftHz` moves the low synthesizer. Retry 0 begins a series; any other number, after a
    // success, asks for another setting than those that the series has given. The words tell the setting; after a vain
    // search they hold whatever it tried last.
    bool ChoosePointSetting(int retry, double toleranceHz, double shiftHz, double frequencyHz);

    int WordR = 1;
    int WordLowInt = 1;
    int WordLowFrac = 0;
    int WordLowMod = 1;
    int WordHighInt = 1;
    int WordHighFrac = 0;
    int WordHighMod = 1;

private:
    static constexpr int SlotCount = 512;
    enum class TPass { None, Lower, Upper };

    double LowBaseFor(double frequencyHz) const noexcept;
    bool FindMultiplierEntry(int index);
    void SetWords(int lowIndex, int highIndex) noexcept;
    bool HasSpur(double low, double high) const noexcept;
    bool CheckPrimarySpurs(double low, double high) const noexcept;
    bool CheckIfSpurs(double low, double high) const noexcept;
    bool CheckDividerSpurs(double low, double high) const noexcept;
    double Spur2Limit(int i, int j) const noexcept;
    bool HasFreePlace(double from, double to) const;

    const TDevice& FDevice;
    const TZM4800Settings& FSettings;
    const TSynthesizerBase* FBase = nullptr;
    bool FReady = false;
    double FIntermediateFrequency = 5037000;
    double FDivider = 1;
    double FCompareFrequency = 0;

    // Of the search under way.
    double FFrequency = 0;
    double FTolerance = 0;
    double FLowInteger = 0;
    double FHighInteger = 0;
    double FLowBase = 0;
    double FLowMin = 0;
    double FLowMax = 0;
    double FBestError = 0;

    // Of the series: the last choice, and the slots of the table that each pass must leave out.
    int FChosenSlot = 0;
    TPass FChosenPass = TPass::None;
    std::bitset<SlotCount> FLowerMarks;
    std::bitset<SlotCount> FUpperMarks;
};
