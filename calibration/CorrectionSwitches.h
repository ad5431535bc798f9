#pragma once

#include "foundation/Event.h"

// One correction: on while this is false.
class TCorrectionSwitch {
public:
    operator bool() const noexcept { return FOff; }
    void Set(bool off) {
        if (off == FOff) return;
        FOff = off;
        OnChange();
    }
    // For a procedure, which puts it back when it has measured: nobody is told.
    void SetQuietly(bool off) noexcept { FOff = off; }

    TEvent<> OnChange;

private:
    bool FOff = false;
};

// Which corrections of measured data and source power are off. Frame builders and reduction read them for each point.
// Who depends on one listens to it: the sweep begins anew, channels and status bar tell.
struct TCorrectionSwitches {
    TCorrectionSwitch SystemCorrectionDisabled;        // factory error terms
    TCorrectionSwitch UserCorrectionDisabled;          // the channels' own calibrations
    TCorrectionSwitch ReceiverCorrectionDisabled;      // receiver factor of each point, taken as 1
    TCorrectionSwitch FactoryPowerCorrectionDisabled;  // source levels from the factory power table
    TCorrectionSwitch UserPowerCorrectionDisabled;     // the channels' own power corrections
};
