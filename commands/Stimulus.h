#pragma once

#include <QCoroTask>
#include <vector>

class TRange;
struct TProgram;

// The frequencies of a channel's points, in Hz.
std::vector<double> PointFrequencies(const TRange& range);
// The same at one port, which may have an offset. Throws TAbortError 221 for another port than 0 and 1.
std::vector<double> PortFrequencies(const TRange& range, int port);

// The offset becomes such that this port begins or ends at a frequency in Hz, as far as whole multipliers allow. Throw
// the same.
void SetPortStart(TRange& range, int port, double hz);
void SetPortStop(TRange& range, int port, double hz);

// Measures the frequency offset of a converter. Throws "Execution error" when that was not possible.
QCoro::Task<> AdjustOffset(TProgram& program, TRange& range);
