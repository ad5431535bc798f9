#pragma once

#include "commands/StatusTree.h"
#include "tests/program/Program.h"

// The program as remote clients find it, without a window and without an analyzer.
struct TRemoteProgram : TTestProgram {
    using TTestProgram::TTestProgram;

    TStatusTree Status{Channels};
};
