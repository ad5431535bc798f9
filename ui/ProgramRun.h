#pragma once

#include <QCoroTask>
#include <functional>

#include "foundation/Event.h"
#include "ui/DemoChoice.h"

struct TMainModule;

// The life of the program: its start in stages, its end, and the new start for other hardware.
//
//     main.ProgramRun.Start();               // shows the window; the rest follows in the event loop
//     QApplication::exec();
//     main.ProgramRun.FinalizeMainWindow();  // before any of the sets goes
class TProgramRun {
public:
    explicit TProgramRun(TMainModule& main) noexcept : FMain(main), FDemo(main) {}

    void Start();

    // Ends the event loop, and with it every dialog that is open. From anywhere: window, keys, signals, remote clients.
    void ExitProgram();

    // Ends all waits, saves the settings and the state, and closes the link. Each step has its own guard. Once in a
    // run; may come at any time after the start, also when its stages are not through.
    void FinalizeMainWindow();

    // Starts the program anew after a setting that counts from the next start on: `change` makes it. Returns false, and
    // changes nothing, when the new program cannot be started.
    bool RestartProgramFor(const std::function<void()>& change);

    // An analyzer was found that the program is not set up for.
    void OnNewHardware();

private:
    void DelayCreateView();
    void LoadServer();
    void ConnectEvents();
    void DisconnectEvents();
    QCoro::Task<> Connect();
    void RestartForHardware();

    TMainModule& FMain;
    TDemoChoice FDemo;
    TListeners FListeners;
    bool FServerLoaded = false;
    bool FStateLoaded = false;  // what is set up now is worth keeping
    bool FFinalized = false;
};
