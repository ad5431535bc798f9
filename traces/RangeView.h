#pragma once

#include <QString>
#include <array>
#include <memory>

#include "calibration/Calibr.h"
#include "foundation/ComplexMaths.h"
#include "foundation/Event.h"
#include "model/PowerAdjust.h"
#include "model/Range.h"
#include "traces/ChannelSettings.h"
#include "traces/MeasureList.h"
#include "traces/SubView.h"
#include "traces/TraceMath.h"

class TChannels;
class TFastIni;
class TMarker;
class TScanner;

constexpr int MostVVMValues = 1000000;

// One channel: its stimulus and points, its calibration, its traces, its settings and the voltmeter. It works without
// any window; a TChannelWindow looks at it.
class TRangeView {
public:
    TRangeView(TChannels& channels, int index);
    ~TRangeView();
    TRangeView(const TRangeView&) = delete;
    TRangeView& operator=(const TRangeView&) = delete;

    const TChannelSettings& Settings() const noexcept { return FSettings; }
    int Index() const noexcept { return FIndex; }  // 0..8
    TChannels& Channels() const noexcept { return FChannels; }
    TRange& Range() const noexcept { return *FRange; }
    TCalibr& Calibr() noexcept { return FCalibr; }
    const TCalibr& Calibr() const noexcept { return FCalibr; }
    TPowerAdjust& PowerAdjust() noexcept { return FPowerAdjust; }
    TMeasureList& TraceList() noexcept { return *FTraceList; }
    const TMeasureList& TraceList() const noexcept { return *FTraceList; }
    bool SlowSweep = false;  // a sweep lasts over a second

    TEvent<> OnChange;             // a setting of the channel, its traces, markers or tests changed
    TEvent<> OnCalibrationChange;  // standards or corrections changed
    TEvent<> OnRedraw;             // a repaint is wanted
    TEvent<> OnRepaintNow;
    TEvent<TMeasurement&, TMarker*> OnEditMarker;  // open the stimulus editor

    void RequestRedraw() { OnRedraw(); }
    // What every setter of the channel, its traces, markers and tests ends with: a repaint and OnChange.
    void Changed();
    // Between the two, which nest, Changed waits. Better use TViewUpdate.
    void BeginUpdate() noexcept { ++FUpdateCount; }
    void EndUpdate();
    void UpdateImmediate() { OnRepaintNow(); }
    void EditActiveMarker();

    // Handlers of the range and the calibration.
    void OnRangeChanged();
    void OnRangePointDone();
    void OnVVMData();  // while the voltmeter is on
    void OnRangeSweepDone();
    void OnRangeDataUpdated();
    void OnCalibrationChanged();

    // Calibrations correct in all channels or in none. That of another analyzer does not, until somebody switches it on
    // though all others are on already.
    bool CorrectionOn() const;
    void SwitchCorrection(bool on);
    TCorrectionState CorrectionState() const;
    TCorrectionState PowerCorrectionState() const;  // never None
    void UpdatePowerCorrectionState();
    void ClearCorrection();
    QString GetCorrectionCaption() const;
    QString GetPowerCorrectionCaption() const;

    void SetDivisions(int divisions);
    void SetMarkerAlign(TMarkerAlign align);
    void SetMarkerAlignName(const QString& name);
    QString GetMarkerAlignName() const;
    void SetOneMeasurementMarkers(bool on);
    void SetShowCaption(bool on);
    void SetMeasCaption(const QString& text);
    int TitleLineCount() const;
    QString TitleLine(int i) const;

    void SetCableType(const QString& name);
    void SetVelocityFactor(double factor);
    void SetCableLoss(double decibelPerMetre);
    void SetCableLossFrequency(double frequency);  // MHz
    void SetEnableCableLoss(bool on);

    // The channel's section of a state file. `retain`: the present calibration stays. Loading returns the files of
    // fixture networks that cannot be read. The output goes off when the analyzer cannot send as little as saved.
    void SaveChannelState(TFastIni& ini, const QString& section, TSaveType type) const;
    QStringList LoadChannelState(const TFastIni& ini, const QString& section, TSaveType type, bool retain);
    void ApplyRecalledState();

    // Vector voltmeter.
    TComplex VVMReading() const noexcept { return FVVMReading; }
    const TComplexVector& VVMTable() const noexcept { return FVVMTable; }
    QString GetVVMTypeName() const;
    void SetVVMTypeName(const QString& name);
    QString GetVVMFormatName() const;
    void SetVVMFormatName(const QString& name);
    QString GetVVMFormatCaption() const;
    void SetVVMFormat(TVVMFormat format);
    void SetVVMReference(TComplex value);
    void MemorizeVVMReference();
    void ClearVVMReference();
    bool VVMReferenceActive() const noexcept;
    TComplex VVMDisplayValues(TComplex value) const;  // pair
    double VVMAmplitude() const;
    double VVMPhase() const;
    double VVMReferenceAmplitude() const;
    double VVMReferencePhase() const;
    double VVMTableAmplitude(int i) const;
    double VVMTablePhase(int i) const;
    double VVMTableRelAmplitude(int i) const;
    double VVMTableRelPhase(int i) const;
    void MemorizeVVMValue(TComplex value);
    void InsertVVMValue(int i, TComplex value);
    void RemoveVVMValue(int i);
    void ClearVVMTable();
    void SaveVVMTableCSV(const QString& name) const;

    // Graphs.
    TSubView& SubView(int i) noexcept { return FSubViews[static_cast<size_t>(i)]; }
    const TSubView& SubView(int i) const noexcept { return FSubViews[static_cast<size_t>(i)]; }
    int GraphCount() const;
    int SubViewIndexOfTrace(const TMeasurement& trace) const;
    void LayoutSubViews();
    void SetTraceLayout(int layout);
    void SetSubViewMaximized(bool on);
    void SelectSubView(int i);

private:
    TScanner& Scanner() const noexcept;
    bool IsFourPort() const noexcept;
    template <class F>
    void ForEachTrace(F work) {
        for (int i = 0; i < FTraceList->Count(); ++i) work(*FTraceList->GetItem(i));
    }
    void FollowRange();
    void MeetAnalyzer();
    void CableChanged();
    bool IsKnownLayout() const noexcept;
    TComplex RelativeToReference(TComplex value) const noexcept;
    TComplex VVMTableValues(int i, bool relative) const;  // pair
    ptrdiff_t VVMTablePlace(int i) const noexcept;

    TChannels& FChannels;
    const int FIndex;
    TChannelSettings FSettings;
    std::unique_ptr<TRange> FRange;
    TListeners FRangeListeners;
    TCalibr FCalibr;
    TListeners FCalibrListeners;
    bool FRecalling = false;  // a state is being read: the range restarts nothing
    int FUpdateCount = 0;
    TPowerAdjust FPowerAdjust;
    std::unique_ptr<TMeasureList> FTraceList;
    std::array<TSubView, 8> FSubViews;
    // How the power correction lies relative to the points, and to which list of them.
    mutable TCorrectionState FPowerState = TCorrectionState::Off;
    mutable uint64_t FComparedRevision = 0;
    TComplex FVVMReading = NoValue;
    TComplex FVVMReference;
    TComplexVector FVVMTable;
};

// Makes one change of many while it lives.
class TViewUpdate {
public:
    explicit TViewUpdate(TRangeView& view) noexcept : FView(view) { view.BeginUpdate(); }
    ~TViewUpdate();
    TViewUpdate(const TViewUpdate&) = delete;
    TViewUpdate& operator=(const TViewUpdate&) = delete;

private:
    TRangeView& FView;
};
