#pragma once

#include <array>

class TMeasurement;

// The markers of a trace as remote clients arrange and read them. Numbers are those of the trace: 0 to 14, and 15 of
// the reference marker. Values are in SI units.

// Adds markers, or takes away the active one, until there are `n` besides the reference marker. Where that is the
// active one it goes instead, and one marker more stays.
void SetMarkerCount(TMeasurement& trace, int n);

// Switching on makes the ones before it too. Switching off leaves only as many as there were before it.
void SwitchMarker(TMeasurement& trace, int number, bool on);
void ActivateMarker(TMeasurement& trace, int number);

// Throw TAbortError 204 when the marker does not exist.

// A value and 0, or the two readouts of a chart that has two.
std::array<double, 2> MarkerValue(const TMeasurement& trace, int number);
// Bandwidth, centre, quality factor and the value at the reference; the first three are 0 when there is no band. The
// marker matters only where the band lies around a marker; then it is the active one that counts.
std::array<double, 4> BandwidthData(const TMeasurement& trace, int number);

// Mean, standard deviation and peak-to-peak, as of the last time when statistics were on.
std::array<double, 3> StatisticsData(const TMeasurement& trace);
