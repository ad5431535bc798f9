#pragma once

class TRange;
struct TInstrument;

// The points at which the factory measures an instrument, for a temporary range of a procedure.
void SetFactoryStimulus(TRange& range, TInstrument& instrument);
