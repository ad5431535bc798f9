#pragma once

#include <cstdint>
#include <functional>
#include <memory>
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

// All calibration kits. One of them is active: calibrations use it, unless they are given another one.
class TCalKits {
public:
    TCalKits(TCalKitsModule& module, int active);

    int Count() const noexcept { return static_cast<int>(FKits.size()); }
    TCalKit* Kit(int slot) const noexcept;  // null when there is none
    TCalKit& ActiveKit() const noexcept { return *FKits[static_cast<size_t>(FActiveIndex)]; }
    int ActiveIndex() const noexcept { return FActiveIndex; }
    // Makes a kit active, and the impedance of its load that of the system. Kits without a label are empty: false.
    bool SelectKit(int slot);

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
