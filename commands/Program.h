#pragma once

#include "commands/StatusTree.h"

struct TMainModule;

// What the remote doors see of the program: all that the user interface reaches, and the status registers, which follow
// the sweep. Made after the main module, gone before it.
struct TProgram {
    explicit TProgram(TMainModule& main);
    TProgram(const TProgram&) = delete;
    TProgram& operator=(const TProgram&) = delete;

    TMainModule& Main;
    TStatusTree Status;
    bool LoadSnpFrequency = false;  // a channel that is given a network also takes over its frequencies

private:
    TListeners FListeners;
};
