#pragma once

#include <QString>
#include <cstdint>
#include <span>
#include <vector>

#include "traces/TestTable.h"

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

        double Ripple() const noexcept { return MeasuredMax - MeasuredMin; }
        bool Fails() const noexcept {
            return RippleType == 1 && Ripple() > RippleLimit + RoundingOf(MeasuredMin, MeasuredMax);
        }
    };

    int SegmentCount() const noexcept { return FTable.Count(); }
    double BegArgument(int i) const noexcept { return FTable.Get(i).BegArgument; }
    double EndArgument(int i) const noexcept { return FTable.Get(i).EndArgument; }
    double RippleLimit(int i) const noexcept { return FTable.Get(i).RippleLimit; }
    int RippleType(int i) const noexcept { return FTable.Get(i).RippleType; }
    // What the trace does there, whether the test is on or not; 0 until a whole sweep is there.
    double MeasuredMin(int i) const { return Measured().Get(i).MeasuredMin; }
    double MeasuredMax(int i) const { return Measured().Get(i).MeasuredMax; }
    std::span<const RippleSegment> Segments() const { return Measured().Rows(); }

    void SetBegArgument(int i, double value);
    void SetEndArgument(int i, double value);
    void SetRippleLimit(int i, double value);
    void SetRippleType(int i, int type);
    void AddSegment(int i);
    void DeleteSegment(int i);
    void Clear();

    void RippleLimitTest();  // runs the test at once
    void ForgetFailures() noexcept { FFailList.clear(); }
    bool Passed() const;
    std::span<const int> FailList() const;  // segments that fail

    void WriteToIni(TFastIni& ini, const QString& section) const;
    void ReadFromIni(const TFastIni& ini, const QString& section);

private:
    const TTestTable<RippleSegment>& Measured() const;
    void Changed();

    TMeasurement& FTrace;
    TTestTable<RippleSegment> FTable;
    std::vector<int> FFailList;
    uint64_t FMeasuredRevision = 0;  // the sweep that was measured last; 0 after a change of the table
    bool FTestStale = false;
};
