#pragma once

#include "commands/StatusTree.h"

class TChannels;

// What the remote doors see of the program.
struct TProgram {
    explicit TProgram(TChannels& channels) : Channels(channels) {}

    TChannels& Channels;
    TStatusTree Status;
};
