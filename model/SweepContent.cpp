#include "model/SweepContent.h"

TSweepContent ContentOf(const TRangeSettings& s, std::optional<TFrequencyOffset> offset) {
    TSweepContent content;
    auto& [list, measuring] = content;
    list.SweepMode = s.SweepMode;
    list.Offset = std::move(offset);
    list.Count = s.NPoints;
    list.Delay = s.CommonDelay;
    measuring = {.IFBW = s.CommonIFBW, .Power = s.OutputPower, .ReverseScan = s.ReverseScan};
    switch (s.SweepMode) {
        case TSweepMode::LIN:
        case TSweepMode::LOG:
        case TSweepMode::Service:
            list.First = s.MinFrequency;
            list.Last = s.MaxFrequency;
            measuring.Slope = s.PowerSlope;
            break;
        case TSweepMode::VVM:
            list.Count = 0;
            list.First = s.VVMFrequency;
            list.VVMMeasMode = s.VVMMeasMode;
            break;
        case TSweepMode::POW:
            list.First = s.FixedFreq;
            list.FirstPower = s.MinPower;
            list.LastPower = s.MaxPower;
            measuring.Power = 0;
            break;
        case TSweepMode::SEGM:
            list.Count = 0;
            list.Segments = s.Segments;
            for (TSegment& segment : list.Segments) {
                if (!s.SegmentListIFBW) segment.IFBW = 0;
                if (!s.SegmentListDelay) segment.Delay = 0;
                if (!s.SegmentListPower) segment.OutPower = 0;
            }
            if (s.SegmentListIFBW) measuring.IFBW = 0;
            if (s.SegmentListDelay) list.Delay = 0;
            if (s.SegmentListPower) measuring.Power = 0;
            break;
    }
    return content;
}
