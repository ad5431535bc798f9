#pragma once

#include <QString>
#include <span>
#include <vector>

#include "traces/TraceTypes.h"

class TFastIni;
class TMeasurement;

// The peak test of a trace: its highest or lowest point must lie within bounds of stimulus, response or both.
class TPeakLimit {
public:
    explicit TPeakLimit(TMeasurement& trace);
    TPeakLimit(const TPeakLimit&) = delete;
    TPeakLimit& operator=(const TPeakLimit&) = delete;

    TPeakLimType PeakLimType() const noexcept { return FPeakLimType; }
    int PeakLimPolarity() const noexcept { return FPeakLimPolarity; }  // minimum 0, maximum 1
    double BegArgument() const noexcept { return FBegArgument; }
    double EndArgument() const noexcept { return FEndArgument; }
    double BegValue() const noexcept { return FBegValue; }
    double EndValue() const noexcept { return FEndValue; }
    void SetPeakLimType(TPeakLimType type);
    void SetPeakLimPolarity(int polarity);
    void SetBegArgument(double value);
    void SetEndArgument(double value);
    void SetBegValue(double value);
    void SetEndValue(double value);

    void PeakLimitTest();  // runs the test at once
    void ForgetFailures() noexcept { FFailList.clear(); }
    bool Failed() const;
    std::span<const int> FailList() const;  // the failing point

    void WriteToIni(TFastIni& ini, const QString& section) const;
    void ReadFromIni(const TFastIni& ini, const QString& section);

private:
    double LimitArgument(double value) const;
    template <class TLimit, class F>
    static void ForEachSetting(TLimit& limit, F visit);
    void Changed();

    TMeasurement& FTrace;
    TPeakLimType FPeakLimType = TPeakLimType::Both;
    int FPeakLimPolarity = 1;
    double FBegArgument = 0;
    double FEndArgument = 0;
    double FBegValue = -1000;
    double FEndValue = 1000;
    std::vector<int> FFailList;
    bool FTestStale = false;
};
