#pragma once

#include <QString>
#include <cstdint>
#include <vector>

class TFastIni;
class TInstrument;

// A row of a segment table: a piece of the sweep with settings of its own.
struct TSegment {
    double Start = 0;  // MHz
    double Stop = 0;   // MHz
    int Points = 2;
    int IFBW = 10000;     // Hz
    double Delay = 0;     // ms before each point
    double OutPower = 0;  // dBm

    bool operator==(const TSegment&) const = default;
};

// Never without a row. Rows ascend; neighbours may share a frequency.
using TSegments = std::vector<TSegment>;

// The row that a new table holds: the lowest frequency and the default power of the analyzer.
TSegment DefaultSegment(const TInstrument& instrument);

// Sum of the points of all rows; a table from a file may hold more than a channel can.
int64_t SegmentPointsTotal(const TSegments& segments) noexcept;

// Segment keys of a channel, of a memory trace and of segment files. Values equal to the default row are left out, but
// for frequencies and powers: there each model has its own. What is read is brought inside the limits of the analyzer,
// without rounding; the order of the rows is kept. `anywhere`: but for the frequencies, at which somebody has measured.
void WriteSegments(TFastIni& ini, const QString& section, const TSegments& segments);
TSegments ReadSegments(const TFastIni& ini, const QString& section, const TInstrument& instrument,
                       bool anywhere = false);
// Whether a row that was read sends more than the file says: the analyzer cannot send as little.
bool SendMoreThanSaved(const TSegments& segments, const TFastIni& ini, const QString& section);
