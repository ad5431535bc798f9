#pragma once

#include "foundation/Waits.h"
#include "procedures/Calibrator.h"
#include "procedures/ECal.h"
#include "procedures/FlashMemory.h"
#include "procedures/PowerMeter.h"
#include "procedures/ProcedureHost.h"

class TChannels;
class TRunningProcedure;

// What there is one of for whatever sweeps in order to calibrate. Made after the channels, gone before them.
struct TProcedures {
    explicit TProcedures(TChannels& channels);
    TProcedures(const TProcedures&) = delete;
    TProcedures& operator=(const TProcedures&) = delete;

    TChannels& Channels;

    // Never null: who leaves puts back what was there before.
    TProcedureHost* Host;

    // Who has borrowed the engine; null when nobody has. A TProcedureFrame enters itself.
    TRunningProcedure* Running = nullptr;
    TWaitEvent Ended;  // one of them
    // Somebody wants to borrow it. Who has set something going that is of no use any more ends it, and says so.
    TEvent<bool&> OnWanted;

    // So many memories of instruments are being written by a TKeptMemory. The program ends when there is none; what can
    // be left out then is.
    int OpenWrites = 0;
    bool Closing = false;

    TPowerMeter PowerMeter;
    TFlashMemory Flash;
    TCalibrator Calibrator;
    TECal ECal;
};
