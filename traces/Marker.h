#pragma once

#include <QRect>
#include <QString>
#include <cstdint>
#include <optional>

#include "foundation/ComplexMaths.h"
#include "foundation/FObject.h"
#include "traces/TraceTypes.h"

class TMarkerList;
class TMeasurement;

constexpr int ReferenceMarkerNumber = 15;

// A marker at any stimulus of its trace. Stimuli in the internal unit of the trace, responses in that of the format.
class TMarker : public TFObject {
public:
    TMarker(TMarkerList& list, int number);

    int Number() const noexcept { return FNumber; }  // 0..14; 15 is the reference marker
    uint64_t Id() const noexcept { return FId; }
    double Argument() const;
    double RelativeX() const;  // place on the axis, 0..1

    // What trace and active memory show there, interpolated.
    double Value() const;
    double MemoryValue() const;
    TComplex ChartValue() const;  // pair
    TComplex MemoryChartValue() const;

    void SetArgument(double stimulus);  // notifies nobody
    void SetRelativeX(double fraction);
    // What the readout shows: relative to the reference marker while there is one.
    double GetX() const;  // SI
    void SetX(double si);
    double GetY() const { return GetReadout().real(); }
    TComplex GetReadout() const;       // one number, or the two of the format
    double GetSweepFrequency() const;  // MHz
    QString GetArgumentText() const;
    QString GetValueText() const;
    QString GetMemoryValueText() const;

    // Search.
    TSearchType MarkerSearch() const noexcept { return FMarkerSearch; }
    bool Tracking() const noexcept { return FTracking; }
    bool SearchRangeOn() const noexcept { return FSearchRangeOn; }
    double SearchStart() const;  // the ends of the axis until they are set
    double SearchStop() const;
    double PeakExcursion() const noexcept { return FPeakExcursion; }
    double TargetValue() const noexcept { return FTargetValue; }
    TPolarity PeakPolarity() const noexcept { return FPeakPolarity; }
    TPolarity TargetTrans() const noexcept { return FTargetTrans; }
    bool OnTarget() const noexcept { return FTargetPlace == FArgument; }  // a search for it has put the marker there
    void SetSearchType(TSearchType type);
    void SetTracking(bool on);
    void SetSearchRangeOn(bool on);
    void SetSearchStart(double stimulus);
    void SetSearchStop(double stimulus);
    void SearchBoundIncrement(double& si, int steps) const;
    void SetPeakExcursion(double value);
    void SetTargetValue(double value);
    void SetPeakPolarity(TPolarity polarity);
    void SetTargetTransition(TPolarity transition);
    void ExecuteSearch();
    void SearchWithType(TSearchType type);
    QString GetSearchTypeName() const;
    void SetSearchTypeName(const QString& name);
    QString GetPeakPolarityName() const;
    void SetPeakPolarityName(const QString& name);
    QString GetTargetTransitionName() const;
    void SetTargetTransitionName(const QString& name);

    // Marker functions.
    void MarkerToStart();
    void MarkerToStop();
    void MarkerToCenter();
    void MarkerToReferenceLevel();
    void MarkerToReferenceMarker();
    void MarkerToByName(const QString& name);

    // Where the painters have put the marker.
    QRect FlagRect, MemoryFlagRect, TickRect, ReadoutRect;
    bool LabelBelow = false;
    bool MemoryLabelBelow = false;
    bool Hover = false;
    bool UpdateHover(int x, int y);  // whether it changed
    bool ClearHover();

private:
    friend class TMarkerList;

    TMeasurement& Trace() const noexcept;
    const TMarker* ReferenceInUse() const;
    template <class TSource>
    TComplex ReadoutOf(const TSource& source) const;
    QString ReadoutText(const TComplex& readout) const;
    bool Follow(TSearchType type);
    void Settle();

    TMarkerList& FList;
    int FNumber;
    const uint64_t FId;
    double FRelativeX = 0.5;
    double FArgument;  // follows from it at first
    TSearchType FMarkerSearch = TSearchType::Maximum;
    bool FTracking = false;
    bool FSearchRangeOn = false;
    std::optional<double> FSearchStart;
    std::optional<double> FSearchStop;
    double FPeakExcursion = 3;
    double FTargetValue = 0;
    std::optional<double> FTargetPlace;  // that was found last
    TPolarity FPeakPolarity = TPolarity::Positive;
    TPolarity FTargetTrans = TPolarity::Both;
};
