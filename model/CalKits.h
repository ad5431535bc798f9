#pragma once

#include "foundation/Event.h"

class TFastIni;
class TInstrument;

// The calibration kits' folder: what all standards of the program refer to.
class TCalKitsModule {
public:
    explicit TCalKitsModule(TInstrument& instrument);

    TInstrument& Instrument() const noexcept { return FInstrument; }

    // The impedance that S-parameters refer to, ohm: 50, on 75-ohm analyzers 75.
    double SystemZ0() const noexcept { return FSystemZ0; }
    void SetSystemZ0(double ohm);

    // The key of state files.
    void SaveSettings(TFastIni& ini) const;
    void LoadSettings(const TFastIni& ini);

    // A kit, a standard, the active kit or the impedance has changed. May fire twice.
    TEvent<> OnChange;

private:
    TInstrument& FInstrument;
    double FSystemZ0;
};
