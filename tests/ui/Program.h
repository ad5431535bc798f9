#pragma once

#include <QDir>

#include "calibration/procedures/Procedures.h"
#include "controls/LangModule.h"
#include "foundation/Files.h"
#include "foundation/Waits.h"
#include "tests/traces/Model.h"
#include "ui/MainModule.h"

// The program with its window and the emulated analyzer, ready to measure. No settings are left from the one before.
struct TRunningProgram : TModel {
    explicit TRunningProgram(int modelIndex = 0) : TModel(modelIndex) {
        ProgramFinalizing = false;  // that was the one before
        QDir(DataFolder()).removeRecursively();
        Instrument.Device.SetDemoMode(true);
        Main.ViewProperties.ResetDefaults();
        Main.ProgramRun.Start();
        EXPECT_TRUE(WaitUntil([&] { return Main.InstrumentStatus.InstrumentReady(); }));
    }
    ~TRunningProgram() { Main.ProgramRun.FinalizeMainWindow(); }

    TLangModule LangModule;
    TProcedures Procedures{Channels};
    TMainModule Main{LangModule, Procedures};
    TMainFrm& Window = Main.MainFrm;
};
