#include "procedures/Procedures.h"

#include "traces/Channels.h"

static TProcedureHost Nobody;

TProcedures::TProcedures(TChannels& channels)
    : Channels(channels), Host(&Nobody), Flash(*this), Calibrator(*this), ECal(*this) {}
