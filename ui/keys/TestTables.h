#pragma once

#include "display/TableFrame.h"

class TChannels;
class TMeasurement;
class TViewProperties;

// The tables of the active trace's limit and ripple tests, a row for each segment.
TTable LimitLineTable(const TChannels& channels, const TViewProperties& properties);
TTable RippleLineTable(const TChannels& channels, const TViewProperties& properties);

// One step of a response, in the unit that the trace shows.
void StepResponse(const TMeasurement& trace, double& value, int rate);
