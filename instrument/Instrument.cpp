#include "instrument/Instrument.h"

namespace {

// A model without a planner has a range too, so that its channels can be shown.
struct TLimits {
    double MinFrequency = 1;
    double MaxFrequency = 1000;
    double FrequencyStep = 1e-6;
    double IFAccuracy = 0;
    double IntermediateFrequency = 0;
    double MinPower = 0;
    double MaxPower = 0;
    double DefaultPower = 0;
};

TLimits Limits(const TInstrument& instrument) noexcept {
    switch (instrument.Device.Kind()) {
        case TModelKind::ZM4800: {
            const TZM4800Settings& s = instrument.SyntZM4800.Settings();
            return {s.MinFrequency,
                    s.MaxFrequency,
                    s.MinStep,
                    s.IFAccuracy,
                    instrument.SyntZM4800.GetIntermediateFrequency(),
                    s.MinPower,
                    s.MaxPower,
                    s.DefaultPower};
        }
        case TModelKind::F6207: {
            const T6207Settings& s = instrument.Synt6207.Settings();
            return {s.MinFrequency * 1e-6,
                    s.MaxFrequency * 1e-6,
                    s.FrequencyStep * 1e-6,
                    s.IFAccuracy * 1e-6,
                    s.IntermediateFrequency * 1e-6,
                    s.MinPower,
                    s.MaxPower,
                    s.DefaultPower};
        }
        case TModelKind::QJ: {
            const TQJSettings& s = instrument.SynthQJ.Settings();
            return {s.MinFrequency,
                    s.MaxFrequency,
                    instrument.SynthQJ.GetFrequencyAccuracy(1000),
                    s.IFAccuracy,
                    instrument.SynthQJ.GetIntermediateFrequency(0),
                    s.MinPower,
                    s.MaxPower,
                    s.DefaultPower};
        }
        case TModelKind::None:
            break;
    }
    return {};
}

// The planners begin with the defaults of the model, so that it must be known before them.
const TDevice& Loaded(TDevice& device) {
    device.LoadSettings();
    return device;
}

}  // namespace

TInstrument::TInstrument()
    : SyntZM4800(Loaded(Device), SynthesizerBase), Synt6207(Device.ModelIndex()), SynthQJ(Device.ModelIndex()) {}

TInstrument::TInstrument(int modelIndex)
    : Device(modelIndex), SyntZM4800(Device, SynthesizerBase), Synt6207(modelIndex), SynthQJ(modelIndex) {}

double TInstrument::DeviceMinFrequency() const noexcept {
    return Limits(*this).MinFrequency;
}
double TInstrument::DeviceMaxFrequency() const noexcept {
    return Limits(*this).MaxFrequency;
}
double TInstrument::DeviceFrequencyStep() const noexcept {
    return Limits(*this).FrequencyStep;
}
double TInstrument::DeviceIFAccuracy() const noexcept {
    return Limits(*this).IFAccuracy;
}
double TInstrument::DeviceIntermediateFrequency() const noexcept {
    return Limits(*this).IntermediateFrequency;
}
double TInstrument::DeviceMinPower() const noexcept {
    return Limits(*this).MinPower;
}
double TInstrument::DeviceMaxPower() const noexcept {
    return Limits(*this).MaxPower;
}
double TInstrument::DeviceDefaultPower() const noexcept {
    return Limits(*this).DefaultPower;
}
