#pragma once

#include <span>
#include <vector>

class TRange;

// The segment table of a channel as remote clients send and read it: one flat list of numbers in SI units.
//
// Seven numbers come first: 5; 0 for rows that begin with start and stop, else center and span; 1 or 0 for each of the
// columns IF bandwidth, power, delay, and for one more that is skipped; the number of segments. Then each segment has
// both frequencies, its points, and what the columns add, in their order.
std::vector<double> SegmentList(const TRange& range);

// Values out of range are limited. Segments for which the channel has no points left are dropped.
//
// Throws TAbortError 215 when the numbers are not such a list; the table is as before then, but not always the switches
// of its columns.
void SetSegmentList(TRange& range, std::span<const double> list);
