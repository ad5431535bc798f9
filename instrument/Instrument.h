#pragma once

#include <span>

#include "instrument/Device.h"
#include "instrument/Synt6207.h"
#include "instrument/SyntZM4800.h"
#include "instrument/SynthQJ.h"
#include "instrument/SynthesizerBase.h"

// What there is one of for the analyzer: its settings and the planners of the three hardware families. Planner() is the
// one in use; the limits are its own and change with its settings: ask each time.
struct TInstrument {
    // As the settings and the command line say.
    explicit TInstrument(const TFastIni& settings);
    // For a given model.
    explicit TInstrument(int modelIndex);

    TDevice Device;
    TSynthesizerBase SynthesizerBase;
    TSyntZM4800 SyntZM4800;
    TSynt6207 Synt6207;
    TSynthQJ SynthQJ;

    TPointPlanner& Planner() noexcept;
    const TPointPlanner& Planner() const noexcept { return const_cast<TInstrument*>(this)->Planner(); }

    // MHz
    double DeviceMinFrequency() const { return Planner().Limits().MinFrequency; }
    double DeviceMaxFrequency() const { return Planner().Limits().MaxFrequency; }
    double DeviceFrequencyStep() const { return Planner().Limits().FrequencyStep; }

    // dBm
    double DeviceMinPower() const { return Planner().Limits().MinPower; }
    double DeviceMaxPower() const { return Planner().Limits().MaxPower; }
    double DeviceDefaultPower() const { return Planner().Limits().DefaultPower; }

    // The IF bandwidths in Hz, ascending. A channel knows 0 as well, a row of a segment table does not in all models.
    std::span<const int> ChannelIFBWTable() const noexcept { return Device.Facts().ChannelIFBW; }
    std::span<const int> SegmentIFBWTable() const noexcept { return Device.Facts().SegmentIFBW; }

    // What a point takes besides its measurement and its delay, in ms.
    double PointOverhead() const noexcept { return Device.Facts().PointOverhead; }

private:
    TPointPlanner FUnknown;  // of models that only the name is known of
};
