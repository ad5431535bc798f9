#pragma once

#include <QString>
#include <cstdint>
#include <span>

#include "foundation/ComplexMaths.h"
#include "foundation/FObject.h"
#include "model/MemoRange.h"
#include "traces/TraceSettings.h"

class TFastIni;
class TFixtParam;
struct TPortPair;
class TMeasurement;

// What a trace measured at some moment. The settings that shaped it are frozen; format, transform and the rest follow
// the trace at every computation.
class TMemoryTrace : public TFObject {
public:
    // Takes what the trace measures now.
    explicit TMemoryTrace(TMeasurement& trace);
    // A memory that was saved.
    TMemoryTrace(TMeasurement& trace, const TFastIni& ini, const QString& section);

    const TTraceSettings& Settings() const noexcept { return FSettings; }
    int Tag() const noexcept { return FTag; }  // place in the list
    TMeasurement& Trace() const noexcept { return FTrace; }
    const TMemoRange& MemoRange() const noexcept { return FMemoRange; }
    // Grows when results change; no two memories share one.
    uint64_t DataRevision() const { return UpdatePending(), FDataRevision; }

    std::span<const TComplex> Values() const;
    std::span<const TComplex> TimeDomainValues() const;
    std::span<const TComplex> FormattedValues() const;  // pairs
    std::span<const TComplex> DisplayedValues() const;  // pairs, smoothed
    // Values() relative to another impedance at the receiving port.
    TComplexVector ValuesRelativeTo(double ohm) const;

    int PointCount() const noexcept { return FMemoRange.Count(); }
    bool IsStimulusSuitable() const;
    bool IsOnAxis() const noexcept;  // its points lie on the axis of the trace: frequencies, levels or times
    bool IsWhole() const noexcept;   // it was taken of a whole sweep
    void Recalculate();
    void UpdatePending() const;

    void LoadFromTouchstone(const TFixtParam& network);
    void LoadDevice(const TFixtParam& device, TPortPair measured);
    void SetSData(TComplexVector values);  // 220
    void SetFData(TComplexVector pairs);   // 220
    void SaveToIni(TFastIni& ini, const QString& section) const;

    TComplex GetSDataPoint(int i) const;
    TComplex GetFDataPoint(int i) const;          // pair
    TComplex GetFormattedPoint(int i) const;      // pair
    TComplex GetPointAtStimulus(double x) const;  // pair
    double GetStimulusValue(int i) const;
    double GetFormattedValue(int i) const;
    double GetValueAtStimulus(double x) const;
    int FindStimulusIndex(double x) const;

private:
    friend class TMemoryList;  // numbers the memories

    // The frozen settings, and of the trace those that it does not freeze.
    TTraceSettings ProcessingSettings() const;
    // What the values were relative to, and what they are shown relative to at the receiving port. Ohm.
    double MeasuredImpedance(int port) const;
    double ShownImpedance() const;

    TMeasurement& FTrace;
    TTraceSettings FSettings;
    int FTag = 0;
    TMemoRange FMemoRange;

    // As in TMeasurement.
    mutable TComplexVector FValues;
    mutable TComplexVector FTimeDomainValues;
    mutable TComplexVector FFormattedValues;
    mutable TComplexVector FDisplayedValues;
    mutable bool FStale = true;
    mutable uint64_t FDataRevision = 0;

    // The steps of the processing. The first one is ValuesRelativeTo.
    void ApplyGatingAndTransform() const;
    void FormatAll() const;
    void SmoothAll() const;
};
