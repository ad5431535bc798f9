#pragma once

#include <QCoroTask>
#include <QString>
#include <chrono>

#include "foundation/Event.h"
#include "foundation/Waits.h"

struct TScannerModule;

// One complete sweep for a procedure that needs its data. There is one such wait at a time in the program.
class TSweepWait {
public:
    explicit TSweepWait(TScannerModule& module) noexcept : FModule(module) {}

    // Starts the sweep anew and waits until every channel is measured and averaged. True when it is; false when it was
    // cancelled or stopped by somebody else, when the link or the power meter failed, at the shut-down, and at once
    // while another wait is running. `title` is the caption of the progress; a quiet wait does not show it.
    // The engine holds then.
    QCoro::Task<bool> Wait(QString title, bool quiet);

    // The same for something else that a procedure waits for and that takes about `usual`. Returns the result of
    // `work`; false when the wait was cancelled, and then it is the caller who ends the work.
    QCoro::Task<bool> WaitFor(QCoro::Task<bool> work, QString title, std::chrono::milliseconds usual);

    // Ends the wait with false. True when one was running: its procedure goes on to clean up, so the caller returns at
    // once and starts nothing. `silent`: OnCancelled is not fired.
    bool Cancel(bool silent = false);

    // The engine offers every sweep that has ended. True when somebody waits for it: what follows is up to the wait.
    bool TakeSweep();

    bool IsWaiting() const noexcept { return FState != TState::Idle; }
    // Its sweep has not ended. What somebody started after that would be broken off in its middle.
    bool WantsSweep() const noexcept { return FState == TState::Waiting; }

    TEvent<const QString&, int, int> OnProgress;  // title, points done, points in all; an empty title hides it
    TEvent<> OnCancelled;

private:
    enum class TState { Idle, Waiting, Working, Cancelled, Done };
    struct TCleanUp;

    void Start();
    void ShowProgress(const QString& title);

    TScannerModule& FModule;
    TState FState = TState::Idle;
    TWaitEvent FEnd;
};
