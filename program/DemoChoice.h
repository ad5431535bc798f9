#pragma once

#include <QCoroTask>
#include <memory>

#include "instrument/UsbIo.h"

class TFastIni;
struct TProgram;

// Who starts the program for the first time and has no analyzer attached sees a measurement all the same: the emulated
// analyzer takes its place. This isn't saved as the user's choice: each start looks for an analyzer again, and with the
// first one that is found, or any choice of the user's, it is over for good.
class TDemoChoice {
public:
    explicit TDemoChoice(TProgram& program);

    // Before the first connection. True when the program itself has chosen the emulated analyzer.
    QCoro::Task<bool> Decide();
    void SaveSettings(TFastIni& settings) const;

private:
    QCoro::Task<> DeviceArrived();

    TProgram& FProgram;
    bool FAutomatic;       // the program is free to choose
    bool FChosen = false;  // and has chosen the emulated analyzer
    std::unique_ptr<TUsbWatch> FWatch;
};
