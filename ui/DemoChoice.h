#pragma once

#include <QCoroTask>
#include <memory>

#include "instrument/UsbIo.h"

struct TMainModule;

// Who starts the program for the first time and has no analyzer attached sees a measurement all the same: the emulated
// analyzer takes its place. This isn't saved as the user's choice: each start looks for an analyzer again, and with the
// first one that is found, or any choice of the user's, it is over for good.
class TDemoChoice {
public:
    explicit TDemoChoice(TMainModule& main) noexcept : FMain(main) {}

    // At the start, before anything writes settings.
    void Load();
    // Before the first connection. True when the program itself has chosen the emulated analyzer.
    QCoro::Task<bool> Decide();
    // Before the settings of the device are saved.
    void Save();

private:
    QCoro::Task<> DeviceArrived();

    TMainModule& FMain;
    bool FAutomatic = false;  // the program is free to choose
    bool FChosen = false;     // and has chosen the emulated analyzer
    std::unique_ptr<TUsbWatch> FWatch;
};
