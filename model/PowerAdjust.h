#pragma once

#include <QByteArray>
#include <QByteArrayView>
#include <vector>

class TRange;

struct TPowerAdjPoint {
    double Frequency = 0;   // MHz
    double Adjustment = 0;  // dB, measured level minus the power that was set

    bool operator==(const TPowerAdjPoint&) const = default;
};

// Source power correction over ascending frequencies of the source, made by a power calibration.
class TPowerAdjust {
public:
    bool Valid() const noexcept { return FValid; }
    const std::vector<TPowerAdjPoint>& Points() const noexcept { return FPoints; }
    int Count() const noexcept { return static_cast<int>(FPoints.size()); }

    // Points that do not exist read as 0 and are not written.
    double GetPointValue(int i) const noexcept;
    double GetPointFrequency(int i) const noexcept;
    void SetPointValue(int i, double value) noexcept;

    void Reset() noexcept;
    // From the levels that a sweep has measured at port 1.
    void BuildFromMeasurement(const TRange& range);

    // The last interval that begins at or below f, limited to the table. Needs two points.
    int FindInterval(double f) const noexcept;
    // Outside the table its first or last value holds.
    double Interpolate(double f) const noexcept;
    // The table for the points of a channel, by where its source stands. On its own frequencies, to 1 Hz, it is taken
    // point by point: those of a power sweep are all at one frequency.
    TPowerAdjust At(const std::vector<double>& frequencies) const;

    // Whether a power sweep runs over the powers that the table was made for. The block does not hold them: who stores
    // one keeps them beside it.
    struct TPowers {
        double Min = 0, Max = 0;  // dBm
    };
    bool FitsPowers(const TRange& range) const noexcept;
    const TPowers& Powers() const noexcept { return FPowers; }
    void SetPowers(const TPowers& powers) noexcept { FPowers = powers; }

    // The form of state files, with a checksum. A damaged block is refused and leaves the table empty and not valid.
    QByteArray WriteToStream() const;
    bool ReadFromStream(QByteArrayView stream);

private:
    friend TPowerAdjust TPowerAdjustOnRange(const TRange& range);

    void Finish(const TRange& range);
    double ValueIn(int interval, double f) const noexcept;

    std::vector<TPowerAdjPoint> FPoints;
    bool FValid = false;
    TPowers FPowers;
    QByteArray FHeaderText = QByteArray(20, '\0');
};

// A valid table of zeros on the points of a channel.
TPowerAdjust TPowerAdjustOnRange(const TRange& range);
