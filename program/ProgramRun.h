#pragma once

#include <QCoroTask>
#include <functional>
#include <set>

#include "foundation/Event.h"
#include "foundation/Waits.h"
#include "program/DemoChoice.h"
#include "program/KeptFiles.h"

struct TProgram;

// The life of the program: its start, its end, and the new start for other settings or other hardware.
//
//     program.ProgramRun.Start();            // once the window stands; the rest follows in the event loop
//     QApplication::exec();
//     program.ProgramRun.FinalizeProgram();  // before any of the sets goes
class TProgramRun {
public:
    explicit TProgramRun(TProgram& program) : FProgram(program), FDemo(program) {}

    // Loads the state that was kept, opens the door to remote clients, and connects to the analyzer.
    void Start();

    // Whether a calibration has been made that the end of the program would lose.
    bool LosesCalibrations() const;

    // Ends the event loop, and with it every dialog that is open. From anywhere: window, keys, signals, remote clients.
    void ExitProgram();

    // Lets what is being written into an instrument come to its end, ends all waits, saves what is kept for the next
    // run, and closes the link. Each step has its own guard. Once in a run; may come at any time, also before or in the
    // middle of the start.
    void FinalizeProgram();

    // Starts the program anew after a setting that counts from the next start on: `change` makes it. Throws TFileError,
    // and changes nothing, when the new program cannot be started.
    void RestartProgramFor(const std::function<void()>& change);

    // An analyzer was found that the program is not set up for.
    void OnNewHardware();

    TEvent<> OnStart;  // the channels are as they stay, and remote clients may come; the instrument is untouched

private:
    QCoro::Task<> Connect();
    void LoadServer();
    void RestartForHardware();

    void ListenToChanges();
    QCoro::Task<> SaveChanges();
    void PutFiles();

    TProgram& FProgram;
    TDemoChoice FDemo;
    TListener FNewHardware;
    bool FServerLoaded = false;
    bool FStateLoaded = false;  // what is set up now is worth keeping
    bool FFinalized = false;

    // What is kept for the next run: calibration kits, cables, settings, and the state when the user wants that.
    // Written soon after a change, for the power may fail.
    const std::shared_ptr<TKeptFiles> FKeptFiles = std::make_shared<TKeptFiles>();
    TListeners FChanges;
    bool FUnsaved = false;         // something has changed
    bool FSaving = false;          // and somebody sees to it
    TStopwatch FSinceSave;         // since the end of the last one
    double FTimeOfSave = 0;        // s
    std::set<QString> FUnwritten;  // those that the disk did not take the last time, which has been said
};
