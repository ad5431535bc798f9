#include "instrument/Synt6207.h"

#include <algorithm>

#include "foundation/TextConversions.h"

void T6207Settings::SetDefaults(int modelIndex) {
    SetGeneralDefaults(modelIndex);
    for (const int page : {1, 2, 4, 5, 6}) SetRegisterDefault(page);
}

void T6207Settings::SetGeneralDefaults(int modelIndex) {
    T6207Settings fresh;
    fresh.Register1 = Register1;
    fresh.Register2 = Register2;
    fresh.Register4 = Register4;
    fresh.Register5 = Register5;
    fresh.Register6 = Register6;
    *this = fresh;
    if (modelIndex != 3) MaxFrequency = 3e9;
}

void T6207Settings::SetRegisterDefault(int page) {
    const T6207Settings fresh;
    switch (page) {
        case 1:
            Register1 = fresh.Register1;
            break;
        case 2:
            Register2 = fresh.Register2;
            break;
        case 4:
            Register4 = fresh.Register4;
            break;
        case 5:
            Register5 = fresh.Register5;
            break;
        case 6:
            Register6 = fresh.Register6;
            break;
        default:
            break;
    }
}

void T6207Settings::Validate() {
    HeterodyneTolerance = std::max(HeterodyneTolerance, 0.001);
    for (double* delay : {&Delay1, &Delay2, &Delay3, &PortSwitchDelay}) *delay = Limit(*delay, 0.0, 327.6);
    for (int* divider : {&RDivMin, &RDivMax}) *divider = Limit(*divider, 1, 8191);
}

TStimulusLimits TSynt6207::Limits() const {
    constexpr double mhz = 1e-6;
    return {.MinFrequency = FSettings.MinFrequency * mhz,
            .MaxFrequency = FSettings.MaxFrequency * mhz,
            .FrequencyStep = FSettings.FrequencyStep * mhz,
            .IFAccuracy = FSettings.IFAccuracy * mhz,
            .IntermediateFrequency = FSettings.IntermediateFrequency * mhz,
            .MinPower = FSettings.MinPower,
            .MaxPower = FSettings.MaxPower,
            .DefaultPower = FSettings.DefaultPower};
}
