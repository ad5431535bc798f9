#pragma once

class TChannels;
class TMeasurement;
class TRangeView;

// The traces of a channel as remote clients arrange them.

// Takes away the active trace, or adds one of S11 in decibels, until there are `n`. Throws TAbortError 222, and changes
// nothing, unless a channel can have so many.
void SetTraceCount(TRangeView& view, int n);

// The trace becomes the active one of its channel, and the channel the active one.
void SelectTrace(TMeasurement& trace);

// Leaves the trace with one memory: what it shows now.
void MemorizeTrace(TMeasurement& trace);

// Data and memory are shown or hidden each for itself. Without a memory there is none to be shown.
void ShowData(TMeasurement& trace, bool on);
void ShowMemory(TMeasurement& trace, bool on);

// The signs of failed limit and ripple tests, on all traces of all channels.
void SetFailSigns(const TChannels& channels, bool on);
