#include "instrument/SynthQJ.h"

#include "foundation/TextConversions.h"

void TQJSettings::SetDefaults(int modelIndex) {
    TQJSettings fresh;
    fresh.PowerMode = PowerMode;
    fresh.AttMode = AttMode;
    *this = fresh;
    if (modelIndex == 9) {
        MinFrequency = 20;
        MaxFrequency = 9500;
    }
}

void TQJSettings::Validate() {
    for (double* frequency : {&MinFrequency, &MaxFrequency, &LowBand}) *frequency = Limit(*frequency, 10.0, 10000.0);
    for (int* delay : {&MeasureDelay, &BackScanDelay, &PortSwitchDelay}) *delay = Limit(*delay, 0, 327600);
    for (int* code : {&ConstantRF, &ConstantLO, &CodeShift}) *code = Limit(*code, 0, 31);
    ConstantAtt = Limit(ConstantAtt, 0, 127);
    CapShift = Limit(CapShift, -20, 20);
}

TStimulusLimits TSynthQJ::Limits() const {
    return {.MinFrequency = FSettings.MinFrequency,
            .MaxFrequency = FSettings.MaxFrequency,
            .FrequencyStep = GetFrequencyAccuracy(1000),
            .IFAccuracy = FSettings.IFAccuracy,
            .IntermediateFrequency = GetIntermediateFrequency(0),
            .MinPower = FSettings.MinPower,
            .MaxPower = FSettings.MaxPower,
            .DefaultPower = FSettings.DefaultPower};
}
