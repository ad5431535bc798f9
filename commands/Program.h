#pragma once

#include "commands/StatusTree.h"

// What the remote doors see of the program.
struct TProgram {
    TStatusTree Status;
};
