#pragma once

// Which corrections of measured data and source power are off. The calibration procedures write them; frame builders
// and reduction read them.
struct TCorrectionSwitches {
    bool SystemCorrectionDisabled = false;        // factory error terms
    bool UserCorrectionDisabled = false;          // the channels' own calibrations
    bool ReceiverCorrectionDisabled = false;      // receiver factor of each point, taken as 1
    bool FactoryPowerCorrectionDisabled = false;  // source levels from the factory power table
    bool UserPowerCorrectionDisabled = false;     // the channels' own power corrections
};
