#pragma once

#include <array>
#include <memory>

#include "foundation/Event.h"
#include "traces/TraceTypes.h"

class TCalibrator;
class TFastIni;
class TRangeView;

// Four registers, each with room for the state of one channel, until the program ends.
class TChannelStore {
public:
    explicit TChannelStore(const TCalibrator& calibrator);  // knows whether channels keep their calibration
    ~TChannelStore();

    // Registers 0 to 3. An empty one changes nothing when it is recalled.
    void Store(int i, const TRangeView& view, TSaveType type);
    void Recall(int i, TRangeView& view) const;
    void ClearAll();
    bool Holds(int i) const { return FRegisters.at(static_cast<size_t>(i)).State != nullptr; }
    TEvent<> OnChange;

private:
    struct TRegister {
        std::unique_ptr<TFastIni> State;
        TSaveType Type = TSaveType::State;
    };

    const TCalibrator& FCalibrator;
    std::array<TRegister, 4> FRegisters;
};
