#pragma once

#include <QDir>

#include "calibration/procedures/Procedures.h"
#include "foundation/Files.h"
#include "foundation/Settings.h"
#include "foundation/Waits.h"
#include "program/Program.h"
#include "tests/traces/Model.h"

// The program without a window and without an analyzer.
struct TTestProgram : TModel {
    using TModel::TModel;

    TSettings Settings;
    TProcedures Procedures{Channels};
    TProgram Program{Settings, Procedures};
};

// No settings are left from the program before, nor its end.
struct TFreshStart {
    TFreshStart() {
        ProgramFinalizing = false;
        QDir(DataFolder()).removeRecursively();
    }
    ~TFreshStart() { ProgramFinalizing = false; }  // other tests follow
};

// The program without a window, which measures with the emulated analyzer.
struct TMeasuringProgram : TFreshStart, TTestProgram {
    explicit TMeasuringProgram(int modelIndex = 0) : TTestProgram(modelIndex) {
        Instrument.Device.SetDemoMode(true);
        Program.ProgramRun.Start();
        EXPECT_TRUE(WaitUntil([this] { return Module.Scanner.Ready(); }));
    }
    ~TMeasuringProgram() { Program.ProgramRun.FinalizeProgram(); }
};
