#pragma once

#include "foundation/Event.h"

// One correction: on while this is false.
class TCorrectionSwitch {
public:
    // As people and clients have set it, and as state files keep it.
    operator bool() const noexcept { return FOff; }
    void Set(bool off) {
        if (off == FOff) return;
        FOff = off;
        OnChange();
    }

    // What holds for the sweep: a procedure measures without the correction, whatever it is set to.
    bool Now() const noexcept { return FOff || FProcedures > 0; }
    void Suspend() noexcept { ++FProcedures; }
    void Resume() noexcept { --FProcedures; }

    TEvent<> OnChange;

private:
    bool FOff = false;
    int FProcedures = 0;
};

// Which corrections of measured data and source power are off. Frame builders and reduction read for each point what
// holds now. Who depends on one listens to it: the sweep begins anew, channels and status bar tell.
struct TCorrectionSwitches {
    TCorrectionSwitch SystemCorrectionDisabled;        // factory error terms
    TCorrectionSwitch UserCorrectionDisabled;          // the channels' own calibrations
    TCorrectionSwitch ReceiverCorrectionDisabled;      // receiver factor of each point, taken as 1
    TCorrectionSwitch FactoryPowerCorrectionDisabled;  // source levels from the factory power table
    TCorrectionSwitch UserPowerCorrectionDisabled;     // the channels' own power corrections
};
