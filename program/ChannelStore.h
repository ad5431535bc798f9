#pragma once

#include <array>
#include <memory>

#include "traces/TraceTypes.h"

class TFastIni;
class TRangeView;

// Four registers, each with room for the state of one channel, until the program ends.
class TChannelStore {
public:
    TChannelStore();
    ~TChannelStore();

    // Registers 0 to 3. An empty one changes nothing when it is recalled.
    void Store(int i, const TRangeView& view, TSaveType type);
    void Recall(int i, TRangeView& view) const;
    void ClearAll();

private:
    struct TRegister {
        std::unique_ptr<TFastIni> State;
        TSaveType Type = TSaveType::State;
    };

    std::array<TRegister, 4> FRegisters;
};
