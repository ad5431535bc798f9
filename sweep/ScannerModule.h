#pragma once

#include "calibration/CorrectionSwitches.h"
#include "calibration/FactoryData.h"
#include "calibration/PowerModule.h"
#include "sweep/FamilyDriver.h"
#include "sweep/Scanner.h"
#include "sweep/SweepWait.h"

class TCalKitsModule;
struct TInstrument;

// What there is one of in the sweep engine. Made after the calibration kits, gone before them.
struct TScannerModule {
    explicit TScannerModule(TCalKitsModule& calKits);

    TInstrument& Instrument;
    TCalKitsModule& CalKitsModule;

    // Of the present model.
    TFamilyDriver& Driver() const noexcept;
    const TFamilyDrivers Drivers;

    TCorrectionSwitches Switches;
    // What the factory has measured; of the two only that of the model's family holds anything.
    TFactoryData Factory;
    TPowerModule PowerModule;
    TSweepWait Wait;
    TScanner Scanner;
};
