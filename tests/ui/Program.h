#pragma once

#include "controls/LangModule.h"
#include "tests/program/Program.h"
#include "ui/MainModule.h"

// The program with its window and the emulated analyzer, ready to measure. A calibration module may be at the server.
struct TRunningProgram : TFreshStart, TTestProgram {
    explicit TRunningProgram(int modelIndex = 0, TServiceBuild serviceMenu = TServiceBuild::None,
                             const TFakeUsbServer* hardware = nullptr)
        : TTestProgram(modelIndex, hardware), Main(LangModule, Program, serviceMenu) {
        Instrument.Device.SetDemoMode(true);
        Window.Start();
        EXPECT_TRUE(WaitUntil([&] { return Module.Scanner.Ready(); }));
    }
    ~TRunningProgram() { Program.ProgramRun.FinalizeProgram(); }

    TLangModule LangModule;
    TMainModule Main;
    TMainFrm& Window = Main.MainFrm;
};
