#pragma once

#include <QByteArray>
#include <QByteArrayView>
#include <QList>
#include <QString>

#include "foundation/ComplexMaths.h"
#include "model/MeasuredColumn.h"
#include "model/RangeSettings.h"

class TFastIni;
class TInstrument;
class TRange;

struct TMemoPoint {
    double Frequency = 0;  // MHz; dBm of a power sweep; ms of a sweep over time
    TComplex Value;
};

// The frozen stimulus and points of a memory trace.
class TMemoRange {
public:
    // Freezes what a trace of the channel measures with this receiving and source port.
    TMemoRange(const TRange& range, TMeasMode mode, int r, int s);
    // The stimulus alone, for points that are read from a file.
    explicit TMemoRange(const TRange& range);

    const TRangeSettings& Settings() const noexcept { return FSettings; }
    const QList<TMemoPoint>& Points() const noexcept { return FPoints; }
    int Count() const noexcept { return static_cast<int>(FPoints.size()); }

    // A sweep at one frequency.
    bool IsOverTime() const noexcept;
    // The frequency at which a point was measured, and its place on the axis. Past the end the last point counts;
    // without points everything is 0.
    double GetPointFrequency(int i) const noexcept;
    double GetStoredPointFrequency(int i) const noexcept;
    TComplex GetPointValue(int i) const noexcept;
    void SetPointValue(int i, TComplex value) noexcept;

    // The stimulus keys, then the points as a block, in single precision. A block of another length than whole points
    // loses the rest. Next to the settings of the channel only what differs from them is written of the impedances.
    void SaveState(TFastIni& ini, const QString& section, const TRangeSettings& channel) const;
    void LoadState(const TFastIni& ini, const QString& section);
    QByteArray WriteToStream() const;
    void ReadFromStream(QByteArrayView stream);

private:
    const TMemoPoint& PointAt(int i) const noexcept;

    const TInstrument* FInstrument;
    TRangeSettings FSettings;
    QList<TMemoPoint> FPoints;  // copies share them until one is changed
};
