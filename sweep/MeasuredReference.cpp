#include "sweep/MeasuredReference.h"

#include "foundation/NumericHelpers.h"
#include "instrument/Instrument.h"
#include "sweep/ScannerModule.h"

namespace {

double Nominal(const TSyntZM4800& synthesizer) {
    return synthesizer.Settings().ReferenceFreq / synthesizer.Settings().ReferenceDivider * 1e6;
}

template <class F>
void WithSweepStopped(TScannerModule& module, F change) {
    const bool sweeping = module.Scanner.State() != TScannerState::Hold;
    if (sweeping) module.Scanner.StopSweep();
    change(module.Instrument.SyntZM4800);
    if (sweeping) module.Scanner.StartSweep(0);
}

}  // namespace

double ReferenceFrequency(const TScannerModule& module) {
    const TSyntZM4800& synthesizer = module.Instrument.SyntZM4800;
    return Nominal(synthesizer) + synthesizer.GetReferenceCorrection();
}

void SetReferenceFrequency(TScannerModule& module, double hz) {
    if (!module.Instrument.Device.Facts().ReferenceCorrection || SameValue(hz, ReferenceFrequency(module))) return;
    WithSweepStopped(module,
                     [hz](TSyntZM4800& synthesizer) { synthesizer.SetReferenceCorrection(hz - Nominal(synthesizer)); });
}

void SetReferenceCorrection(TScannerModule& module, bool on) {
    const TSyntZM4800& synthesizer = module.Instrument.SyntZM4800;
    if (!module.Instrument.Device.Facts().ReferenceCorrection || synthesizer.Settings().ReferenceCorrectionOn == on)
        return;
    WithSweepStopped(module, [on](TSyntZM4800& changed) { changed.SetReferenceCorrectionState(on); });
}
