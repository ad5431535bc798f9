#pragma once

#include "controls/LangModule.h"
#include "tests/program/Program.h"
#include "ui/MainModule.h"

// The program with its window and the emulated analyzer, ready to measure.
struct TRunningProgram : TFreshStart, TTestProgram {
    explicit TRunningProgram(int modelIndex = 0) : TTestProgram(modelIndex) {
        Instrument.Device.SetDemoMode(true);
        Window.Start();
        EXPECT_TRUE(WaitUntil([&] { return Module.Scanner.Ready(); }));
    }
    ~TRunningProgram() { Program.ProgramRun.FinalizeProgram(); }

    TLangModule LangModule;
    TMainModule Main{LangModule, Program};
    TMainFrm& Window = Main.MainFrm;
};
