#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "instrument/Instrument.h"
#include "model/Range.h"
#include "sweep/ScannerModule.h"
#include "tests/support/Support.h"

// A sweep engine with its channels, as the program makes it.
struct TEngine {
    // It sweeps only when it is told to.
    explicit TEngine(int modelIndex = 0) : Instrument(modelIndex) { Scanner.SetTriggerMode(TTriggerMode::Hold); }

    // The planner's tables take a moment; without them no point has synthesizer settings.
    void BuildTables() { RunTask(Instrument.SyntZM4800.BuildTables()); }

    TRange& AddChannel() {
        Channels.emplace_back(New<TRange>(&Scanner, Kits));
        Channels.back()->SetActive(true);
        return *Channels.back();
    }

    // Connects and waits until the start-up is through.
    bool Connect() {
        bool ready = false;
        const TListener onReady = Scanner.OnReady.Listen([&ready] { ready = true; });
        Scanner.Connect();
        const bool connected = WaitUntil([&] { return ready; });
        return connected;
    }

    // Whether a sweep ends.
    bool Sweep() { return RunTask(Module.Wait.Wait({}, true)); }

    TInstrument Instrument;
    TCalKitsModule Kits{Instrument};
    TScannerModule Module{Kits};
    TScanner& Scanner = Module.Scanner;
    std::vector<std::unique_ptr<TRange>> Channels;
};
