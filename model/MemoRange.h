#pragma once

#include <QByteArray>
#include <QByteArrayView>
#include <QString>
#include <vector>

#include "foundation/ComplexMaths.h"
#include "model/RangeSettings.h"

class TFastIni;
class TInstrument;
class TRange;

struct TMemoPoint {
    float Frequency = 0;  // MHz; dBm of a power sweep; ms of a sweep over time
    TComplex Value;
};

// The frozen stimulus and points of a memory trace.
class TMemoRange {
public:
    // Freezes what a trace of the channel measures: the measuring mode by number, receiving and source port. A mode
    // without a measured value gives no points.
    TMemoRange(const TRange& range, int measMode, int r, int s);

    const TRangeSettings& Settings() const noexcept { return FSettings; }
    const std::vector<TMemoPoint>& Points() const noexcept { return FPoints; }
    int Count() const noexcept { return static_cast<int>(FPoints.size()); }

    // The frequency at which a point was measured, and the abscissa as stored. Past the end the last point counts;
    // without points everything is 0.
    double GetPointFrequency(int i) const noexcept;
    double GetStoredPointFrequency(int i) const noexcept;
    TComplex GetPointValue(int i) const noexcept;
    void SetPointFrequency(int i, double value) noexcept;
    void SetPointValue(int i, TComplex value) noexcept;

    // The stimulus keys, and the points as a block. A block of another length than whole points loses the rest.
    void SaveState(TFastIni& ini, const QString& section) const;
    void LoadState(const TFastIni& ini, const QString& section);
    QByteArray WriteToStream() const;
    void ReadFromStream(QByteArrayView stream);

private:
    const TMemoPoint& PointAt(int i) const noexcept;

    const TInstrument* FInstrument;
    TRangeSettings FSettings;
    std::vector<TMemoPoint> FPoints;
};
