#pragma once

#include <QElapsedTimer>
#include <QTimer>

#include "foundation/Event.h"

struct TMainModule;

// What the sweep engine reports to the user interface.
class TInstrumentStatus {
public:
    explicit TInstrumentStatus(TMainModule& main);

    // An analyzer is connected and its start-up is through.
    bool InstrumentReady() const noexcept { return FInstrumentReady; }
    TEvent<> OnConnectionChange;  // after each report of a connection that is ready, or lost

    // Handlers of the sweep engine's events.
    void OnScannerReady();
    void OnScannerNotReady();
    void OnScannerLoading();
    void OnScannerSweepDone();
    void OnOverload();
    void OnClock();  // once a second

    // What is switched on and off, and how sweeps start, in the status bar.
    void ShowSettings();

private:
    void ShowConnection();
    void SetSlowSweep(bool slow);

    TMainModule& FMain;
    QTimer FLoadingLimit;
    QElapsedTimer FSweepTimeShown;
    bool FInstrumentReady = false;
    int FSecondsOfSweep = 0;
};
