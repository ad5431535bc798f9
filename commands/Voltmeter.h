#pragma once

#include <array>
#include <vector>

class TRangeView;

// The vector voltmeter of a channel as remote clients read it: pairs of amplitude and phase in its present format.

// The last reading, relative to the reference while that is active.
std::array<double, 2> VoltmeterReading(const TRangeView& view);
std::array<double, 2> VoltmeterReference(const TRangeView& view);

// 1 while the reference is active, else 0; the number of stored readings; then the pair of each, and while the
// reference is active the pair relative to it.
std::vector<double> VoltmeterTable(const TRangeView& view);
