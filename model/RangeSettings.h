#pragma once

#include <QString>
#include <array>

#include "model/SegmentTable.h"

class TInstrument;

enum class TSweepMode : int { LIN, LOG, VVM, Service, SEGM, POW };

// What the vector voltmeter shows.
enum class TVVMMeasMode : int { S11, S21, AB, BA };

// All settings of a channel's stimulus. Frequencies in MHz, powers in dBm, bandwidths in Hz, delays in ms.
struct TRangeSettings {
    TSweepMode SweepMode = TSweepMode::LIN;
    int NPoints = 201;
    int CommonIFBW = 10000;
    double CommonDelay = 0;
    double MinFrequency = 0, MaxFrequency = 0;
    double FixedFreq = 0;     // of the power sweep
    double VVMFrequency = 0;  // of the vector voltmeter
    TVVMMeasMode VVMMeasMode = TVVMMeasMode::BA;
    double OutputPower = 0;
    double PowerSlope = 0;              // dB per GHz
    double MinPower = 0, MaxPower = 0;  // of the power sweep
    bool ReverseScan = false;

    // Shown and entered as center and span in place of start and stop.
    bool FreqCenterPriority = false, PowerCenterPriority = false, SegmentCenterPriority = false;

    TSegments Segments;
    // Segments use their own value in place of the channel's.
    bool SegmentListIFBW = false, SegmentListPower = false, SegmentListDelay = false;

    // Frequency offset: port frequency = stimulus x multiplier / divider + offset.
    bool FOMState = false;
    // Whether it is in force: the voltmeter knows nothing of it.
    bool IsOffset() const noexcept { return FOMState && SweepMode != TSweepMode::VVM; }
    std::array<double, 2> FOMOffset{};
    std::array<int, 2> FOMMultiplier{1, 1};
    std::array<int, 2> FOMDivider{1, 1};
    // The measured correction of one port, and how often it is measured anew.
    bool FOMAdjust = false, FOMAutoAdjust = false;
    int FOMAdjPort = 0;
    int FOMAdjPeriod = 2;  // 3, 10, 30, 100, 300 s
    std::array<double, 2> FOMAdjValue{};

    bool AverageEnabled = false;
    int AverageFactor = 10;

    bool PortExtensionsEnabled = false;
    int ExtSelectPort = 0;                                        // the port that the Ext accessors of TRange address
    std::array<double, 4> Extension{};                            // s
    std::array<double, 4> ExtLossAtDC{}, ExtLoss1{}, ExtLoss2{};  // dB
    std::array<double, 4> ExtFreq1{1000, 1000, 1000, 1000}, ExtFreq2{1000, 1000, 1000, 1000};
    std::array<bool, 4> ExtLoss1Enabled{}, ExtLoss2Enabled{};

    bool ZConvEnabled = false;
    std::array<double, 4> ZConvValue{50, 50, 50, 50};  // ohm

    // Fixture networks, taken away from and added to each port.
    std::array<bool, 4> DeembEnabled{}, EmbEnabled{};
    std::array<QString, 4> DeembFile, EmbFile;

    // The voltmeter compares two signals from elsewhere.
    bool ComparesSignals() const noexcept {
        return SweepMode == TSweepMode::VVM && (VVMMeasMode == TVVMMeasMode::AB || VVMMeasMode == TVVMMeasMode::BA);
    }
};

// What a new channel has: the full range of the analyzer.
TRangeSettings DefaultRangeSettings(const TInstrument& instrument);
