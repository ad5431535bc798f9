#pragma once

#include <vector>

class TRange;

// The frequencies of a channel's points, in Hz.
std::vector<double> PointFrequencies(const TRange& range);
