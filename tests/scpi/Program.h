#pragma once

#include "commands/Program.h"
#include "controls/LangModule.h"
#include "tests/traces/Model.h"
#include "ui/MainModule.h"

// The program as remote clients find it, without a window and without an analyzer.
struct TTestProgram : TModel {
    using TModel::TModel;

    TLangModule LangModule;
    TMainModule Main{LangModule, Channels};
    TProgram Program{Main};
};
