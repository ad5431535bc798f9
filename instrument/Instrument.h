#pragma once

#include <span>

#include "instrument/Device.h"
#include "instrument/Synt6207.h"
#include "instrument/SyntZM4800.h"
#include "instrument/SynthQJ.h"
#include "instrument/SynthesizerBase.h"

// What there is one of for the analyzer: its settings, the planners of the three hardware families, and the limits of
// the model. Only the planner of Device.Kind() is in use. The limits change with the planner's settings: ask each time.
struct TInstrument {
    // As the settings file and the command line say.
    TInstrument();
    // For a given model, without any file.
    explicit TInstrument(int modelIndex);

    TDevice Device;
    TSynthesizerBase SynthesizerBase;
    TSyntZM4800 SyntZM4800;
    TSynt6207 Synt6207;
    TSynthQJ SynthQJ;

    // MHz
    double DeviceMinFrequency() const noexcept;
    double DeviceMaxFrequency() const noexcept;
    double DeviceFrequencyStep() const noexcept;
    double DeviceIFAccuracy() const noexcept;
    double DeviceIntermediateFrequency() const noexcept;

    // dBm
    double DeviceMinPower() const noexcept;
    double DeviceMaxPower() const noexcept;
    double DeviceDefaultPower() const noexcept;

    // The IF bandwidths in Hz, ascending. A channel knows 0 as well, a row of a segment table does not in all models.
    std::span<const int> ChannelIFBWTable() const noexcept { return Device.Facts().ChannelIFBW; }
    std::span<const int> SegmentIFBWTable() const noexcept { return Device.Facts().SegmentIFBW; }

    // What a point takes besides its measurement and its delay, in ms.
    double PointOverhead() const noexcept { return Device.Facts().PointOverhead; }
};
