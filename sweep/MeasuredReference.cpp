#include "sweep/MeasuredReference.h"

#include "foundation/NumericHelpers.h"
#include "instrument/Instrument.h"
#include "sweep/ScannerModule.h"

namespace {

double Nominal(const TSyntZM4800& synthesizer) {
    return synthesizer.Settings().ReferenceFreq / synthesizer.Settings().ReferenceDivider * 1e6;
}

}  // namespace

double ReferenceFrequency(const TScannerModule& module) {
    const TSyntZM4800& synthesizer = module.Instrument.SyntZM4800;
    return Nominal(synthesizer) + synthesizer.GetReferenceCorrection();
}

void SetReferenceFrequency(TScannerModule& module, double hz) {
    if (!module.Instrument.Device.Facts().ReferenceCorrection || SameValue(hz, ReferenceFrequency(module))) return;
    module.Instrument.SyntZM4800.SetReferenceCorrection(hz - Nominal(module.Instrument.SyntZM4800));
}

void SetReferenceCorrection(TScannerModule& module, bool on) {
    if (module.Instrument.Device.Facts().ReferenceCorrection)
        module.Instrument.SyntZM4800.SetReferenceCorrectionState(on);
}
