#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "foundation/Event.h"
#include "traces/RangeView.h"

class TFastIni;
class TMarker;
class TMarkerList;
class TMeasurement;
struct TScannerModule;

constexpr int MaxChannelCount = 9;

// How many digits readouts have, as the display settings say.
class TReadoutDigits {
public:
    virtual ~TReadoutDigits() = default;
    virtual int ArgumentDigits() const = 0;
    virtual int ValueDigits() const = 0;
};

// The nine channels, which of them are shown and sweep, and which one is active: the door of procedures, keys and
// remote commands into the model.
class TChannels {
public:
    explicit TChannels(TScannerModule& scannerModule);
    ~TChannels();
    TChannels(const TChannels&) = delete;
    TChannels& operator=(const TChannels&) = delete;

    TScannerModule& ScannerModule;
    TReadoutDigits* ReadoutDigits = nullptr;  // 7 and 5 digits without one

    TEvent<> OnLayoutChange;  // other channels are shown, or in other places
    TEvent<> OnActiveChange;  // at every SetActiveChannel

    TRangeView* ChannelView(int i) const noexcept;  // null outside 0..8
    TRangeView& ActiveChannelView() const noexcept { return *FViews[static_cast<size_t>(FActiveViewIndex)]; }
    TRange& ActiveRange() const noexcept { return ActiveChannelView().Range(); }
    TMeasureList& ActiveTraceList() const noexcept { return ActiveChannelView().TraceList(); }
    TMeasurement& ActiveTrace() const noexcept;
    TMarkerList& ActiveMarkerList() const noexcept;
    TMarker* ActiveMarker() const noexcept;  // may be null
    TMeasurement* FindTrace(uint64_t id) const noexcept;

    int ChannelLayout() const noexcept { return FChannelLayout; }  // 0..9
    int ChannelCount() const noexcept;                             // of the layout
    int ActiveViewIndex() const noexcept { return FActiveViewIndex; }
    bool ViewMaximized() const noexcept { return FViewMaximized; }
    bool IsShown(int i) const noexcept;
    void SetChannelLayout(int layout);
    void SetActiveChannel(int i);
    void SetChannelMaximized(bool on);
    void ApplyChannelVisibility(bool rebuild);  // which ranges sweep
    void RedrawAll();

    void ClearChannelCalibration(int i);
    void UpdateAllPowerCorrectionStates();

    void LoadLayout(const TFastIni& ini);
    void SaveLayout(TFastIni& ini) const;

private:
    void ShownChannelsChanged();

    std::array<std::unique_ptr<TRangeView>, MaxChannelCount> FViews;
    TListeners FListeners;
    int FChannelLayout = 0;
    int FActiveViewIndex = 0;
    bool FViewMaximized = false;
};
