#pragma once

#include <QString>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "traces/TestTable.h"
#include "traces/TraceTest.h"

// The ripple test of a trace: in each band the trace may vary by so much. It lists the bands that fail, and works like
// TLimitLine.
class TRippleLine : public TTraceTest {
public:
    explicit TRippleLine(TMeasurement& trace) noexcept;

    struct RippleSegment {
        double BegArgument = 0;
        double EndArgument = 0;
        double RippleLimit = 0;
        int RippleType = 0;  // off 0, on 1
        double MeasuredMin = 0;
        double MeasuredMax = 0;
        bool Gap = false;  // a point has no valid value

        void SwapEnds() noexcept { std::swap(BegArgument, EndArgument); }
        double Ripple() const noexcept { return MeasuredMax - MeasuredMin; }
        bool Fails() const noexcept {
            return RippleType == 1 && (Gap || Ripple() > RippleLimit + RoundingOf(MeasuredMin, MeasuredMax));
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

    void WriteToIni(TFastIni& ini, const QString& section) const;
    void ReadFromIni(const TFastIni& ini, const QString& section);

private:
    const TTestTable<RippleSegment>& Measured() const;
    void SetStimulus(double RippleSegment::*end, int i, double value);
    void Judge(const TTraceCurve& curve, std::vector<int>& failures) override;
    void ScaleStimuli(double factor) override;

    TTestTable<RippleSegment> FTable;
    uint64_t FMeasuredRevision = 0;  // the sweep that was measured last; 0 after a change of the table
};
