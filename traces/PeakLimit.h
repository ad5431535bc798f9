#pragma once

#include <QString>
#include <span>
#include <vector>

#include "traces/TraceCurve.h"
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
    double BegArgument() const { return Stimuli().Begin; }
    double EndArgument() const { return Stimuli().End; }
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
    struct TWindow {
        double Begin;
        double End;
        bool operator==(const TWindow&) const = default;
    };
    TWindow Stimuli() const;
    void SetStimuli(TWindow stimuli);
    double LimitArgument(double value) const;
    template <class TLimit, class F>
    static void ForEachSetting(TLimit& limit, F visit);
    template <class TLimit, class F>
    static void ForEachStimulus(TLimit& limit, F visit);
    void Changed();

    TMeasurement& FTrace;
    TPeakLimType FPeakLimType = TPeakLimType::Both;
    int FPeakLimPolarity = 1;
    TWindow FStimuli;
    TTraceAxis::TUnit FStimulusUnit = TTraceAxis::TUnit::MHz;
    double FBegValue = -1000;
    double FEndValue = 1000;
    std::vector<int> FFailList;
    bool FTestStale = false;
};
