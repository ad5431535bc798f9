#pragma once

#include <QString>
#include <cstdint>
#include <span>
#include <vector>

class TFastIni;
class TMeasurement;

// The ripple test of a trace: in each band the trace may vary by so much. Works like TLimitLine.
class TRippleLine {
public:
    explicit TRippleLine(TMeasurement& trace) noexcept : FTrace(trace) {}
    TRippleLine(const TRippleLine&) = delete;
    TRippleLine& operator=(const TRippleLine&) = delete;

    struct RippleSegment {
        double BegArgument = 0;
        double EndArgument = 0;
        double RippleLimit = 0;
        int RippleType = 0;  // off 0, on 1
        double MeasuredMin = 0;
        double MeasuredMax = 0;
        uint64_t Id = 0;
    };

    int SegmentCount() const noexcept { return static_cast<int>(FSegments.size()); }
    int FindSegment(uint64_t id) const noexcept;      // -1 when it is gone
    std::span<const RippleSegment> Segments() const;  // with the results of the test
    double BegArgument(int i) const noexcept;
    double EndArgument(int i) const noexcept;
    double RippleLimit(int i) const noexcept;
    int RippleType(int i) const noexcept;
    double MeasuredMin(int i) const;
    double MeasuredMax(int i) const;

    void SetBegArgument(int i, double value);
    void SetEndArgument(int i, double value);
    void SetRippleLimit(int i, double value);
    void SetRippleType(int i, int type);
    void AddSegment(int i);
    void DeleteSegment(int i);
    void Clear();

    void RippleLimitTest();  // runs the test at once
    bool Passed() const;
    std::span<const int> FailList() const;  // segments that fail

    void WriteToIni(TFastIni& ini, const QString& section) const;
    void ReadFromIni(const TFastIni& ini, const QString& section);

private:
    TMeasurement& FTrace;
    mutable std::vector<RippleSegment> FSegments;
    mutable std::vector<int> FFailList;
    void Measure() const;
    mutable uint64_t FMeasuredRevision = 0;  // the sweep of MeasuredMin and MeasuredMax
    mutable bool FTestStale = true;
};
