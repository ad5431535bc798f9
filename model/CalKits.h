#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "foundation/Event.h"
#include "model/CalKit.h"

class TCalKitConverter;
class TFastIni;
class TInstrument;

// The places of the kits: those built in, then those for the user's own, which are empty at first.
constexpr int BuiltInKitCount = 28;
constexpr int KitCount = 50;

// Asks a person which standards of a sibling program's kit to take. False: none, the import ends.
using TKitConvert = std::function<bool(TCalKitConverter& converter)>;

// All calibration kits. One of them is active: calibrations use it.
//
// A kit of an electronic calibration module comes and goes, also while others wait for a sweep: whoever has waited
// fetches a kit anew.
class TCalKits {
public:
    TCalKits(TCalKitsModule& module, int active);

    int Count() const noexcept { return static_cast<int>(FKits.size()); }
    TCalKit* Kit(int slot) const noexcept;  // null when there is none
    TCalKit& ActiveKit() const noexcept { return *FKits[static_cast<size_t>(FActiveIndex)]; }
    int ActiveIndex() const noexcept { return FActiveIndex; }
    // Makes a kit active, and the impedance of its load that of the system. Kits without a label are empty: false.
    bool SelectKit(int slot);

    // The kit of the electronic calibration module lies behind all others and is active at once. There is one at most.
    // The end of it brings the kit back that was active before, unless somebody has chosen another one meanwhile.
    TCalKit& AddModuleKit(const QString& label, double ohm);
    void RemoveModuleKit();
    TCalKit* ModuleKit() const noexcept { return Kit(KitCount); }

    // Kit files: a bare name lies in the folder "CalKit", ".ckd" is added. False when there is no kit to be read;
    // nothing has changed then. Without `convert`, files of sibling programs give what they name first.
    bool ImportKit(int slot, const QString& name, const TKitConvert& convert = {});
    void ExportKit(int slot, const QString& name) const;  // throws TFileError

private:
    friend class TCalKitsModule;
    double LoadZ0() const noexcept;  // of the active kit

    TCalKitsModule& FModule;
    std::vector<std::unique_ptr<TCalKit>> FKits;
    int FActiveIndex;
    int FRememberedIndex = 0;
};

// The calibration kits, and the impedance that all standards and S-parameters refer to.
class TCalKitsModule {
public:
    explicit TCalKitsModule(TInstrument& instrument);

    TInstrument& Instrument() const noexcept { return FInstrument; }

    TCalKits Kits;

    // 50 ohm, on 75-ohm analyzers 75.
    double SystemZ0() const noexcept { return FSystemZ0; }
    void SetSystemZ0(double ohm);

    // What a standard of the active kit does to a wave at each of the frequencies, MHz: the thru lets it pass, the
    // others reflect it. Fastest when the frequencies ascend. Empty when the kit has no such standard.
    std::vector<TComplex> StandardResponse(TKitStandard standard, std::span<const double> mhz) const;

    // The active kit as it was built in. In place of one of the user's, which is empty then, the first kit is active.
    void ResetActiveKit();

    // What the user has made of the kits, from one run of the program to the next: a file for each that is changed.
    void LoadUserKits();
    // The files of the kits that have changed since the last call. The caller puts them on the disk.
    std::vector<std::unique_ptr<const TFastIni>> TakeChangedKits();

    // The keys of state files.
    void SaveSettings(TFastIni& ini) const;
    void LoadSettings(const TFastIni& ini);

    // A kit, a standard, the active kit or the impedance has changed. May fire twice. The revision tells the same to
    // those who look later.
    TEvent<> OnChange;
    uint64_t Revision() const noexcept { return FRevision; }
    void Changed();  // for the kits

private:
    TInstrument& FInstrument;
    double FSystemZ0;
    uint64_t FRevision = 0;
};
