#pragma once

#include <limits>

#include "model/CalKits.h"
#include "traces/Channels.h"
#include "traces/Marker.h"
#include "traces/Measurement.h"

// From a number that a remote client names, counted from 1, to the object. Tested at every call: what a client named a
// command ago may be gone. Each throws TAbortError with the number given; nothing has changed then.

// The number that follows is that of an index that is not tested here.
constexpr int IndexOf(int n) noexcept {
    return n == std::numeric_limits<int>::min() ? n : n - 1;
}

TRangeView& Channel(const TChannels& channels, int n);  // 201: not one of those that the layout shows
TMeasurement& Trace(const TRangeView& view, int n);     // 202
TMeasurement& ActiveTrace(const TRangeView& view);

// The number that traces know a marker by: 0 to 14, and 15 of the reference marker. It need not exist.
int MarkerNumber(int n);                                 // 203: outside 1 to 16
TMarker& Marker(const TMeasurement& trace, int number);  // 204: there is none of that number
TMarker& ActiveMarker(const TMeasurement& trace);        // 204: the trace has no markers

// Ports as the model counts them, from 0.
int Port(int n, int count);  // 114
int OffsetPort(int n);       // 221: the frequency offset has two ports

TCalStd& Standard(const TCalKitsModule& kits, int n);  // 114: short, open, load and thru of the active kit
int KitSlot(const TCalKitsModule& kits, int n);        // 114
