#pragma once

#include "calibration/procedures/Procedures.h"
#include "commands/Program.h"
#include "controls/LangModule.h"
#include "tests/traces/Model.h"
#include "ui/MainModule.h"

// The program as remote clients find it, without a window and without an analyzer.
struct TTestProgram : TModel {
    using TModel::TModel;

    TLangModule LangModule;
    TProcedures Procedures{Channels};
    TMainModule Main{LangModule, Procedures};
    TProgram Program{Main};
};
