#pragma once

#include <optional>

#include "instrument/PointPlanner.h"
#include "model/RangeSettings.h"

// What a channel sweeps: of its settings those that its sweep type uses, and all others as they are in a new channel.
// Results hold as long as this stays the same.
struct TSweepContent {
    // The points.
    struct TList {
        TSweepMode SweepMode = TSweepMode::LIN;
        int Count = 0;
        double First = 0, Last = 0;            // MHz
        double FirstPower = 0, LastPower = 0;  // dBm
        double Delay = 0;                      // ms
        TVVMMeasMode VVMMeasMode = TVVMMeasMode::S11;
        TSegments Segments;
        std::optional<TFrequencyOffset> Offset;

        bool operator==(const TList&) const = default;
    } List;
    // How each of them is measured.
    struct TMeasuring {
        int IFBW = 0;
        double Power = 0, Slope = 0;
        bool ReverseScan = false;

        bool operator==(const TMeasuring&) const = default;
    } Measuring;

    bool operator==(const TSweepContent&) const = default;
};

TSweepContent ContentOf(const TRangeSettings& settings, std::optional<TFrequencyOffset> offset);
