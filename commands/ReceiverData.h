#pragma once

#include <QString>
#include <vector>

class TRange;

// What the receivers read at each point of a channel, as remote clients name it: the readings A, B and R, the ratios
// S11 and S21, with all corrections or as measured, and the level POW in dBm. Real and imaginary part for each point.
//
// A text counts by its beginning, in any letter case. Throws TAbortError 219 for another one, and for what this
// analyzer does not measure.
std::vector<double> ReceiverData(const TRange& range, const QString& quantity, bool corrected);
