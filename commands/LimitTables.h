#pragma once

#include <array>
#include <span>
#include <vector>

class TMeasurement;

// The tables and reports of a trace's tests as remote clients send and read them: flat lists of numbers in SI units.

// The number of rows, then for each its type (0 off, 1 upper limit, 2 lower limit), the stimuli at both ends and the
// limits there. The offsets of the whole table are not in it; a new table begins without any.
//
// Throws TAbortError 214 when the numbers are not such a table; nothing has changed then. A type that does not exist is
// found later: the rows before it are in force, and it stands behind them as a row that is off.
std::vector<double> LimitTable(const TMeasurement& trace);
void SetLimitTable(TMeasurement& trace, std::span<const double> table);

// The same for the ripple test: type (0 off, 1 on), the stimuli at both ends, the limit.
std::vector<double> RippleTable(const TMeasurement& trace);
void SetRippleTable(TMeasurement& trace, std::span<const double> table);

// Bounds (0 of stimulus and value, 1 of the stimulus, 2 of the value), polarity (0 minimum, 1 maximum), then both ends
// of the stimulus and of the value. 214: not six numbers, or another code; nothing has changed then.
std::array<double, 6> PeakLimit(const TMeasurement& trace);
void SetPeakLimit(TMeasurement& trace, std::span<const double> numbers);

// For each point its stimulus, the verdict (-1 none, 0 failed, 1 passed), the upper and the lower limit, 0 where there
// is none. A point has no verdict where there is no limit, and until a whole sweep is there. Whether the test is on
// does not matter. Of the points that a row spans the last one is not judged; where rows overlap the last one counts.
std::vector<double> LimitReport(const TMeasurement& trace);
// The stimuli of the points that failed the test.
std::vector<double> FailedStimuli(const TMeasurement& trace);
// The number of ripple rows that are on, then for each its number in the table, the ripple, and 1 when that is too
// much.
std::vector<double> RippleReport(const TMeasurement& trace);
