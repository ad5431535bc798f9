#pragma once

#include <vector>

#include "commands/Handlers.h"
#include "program/Program.h"
#include "sweep/ScannerModule.h"

// Handlers of remote commands for the factory power correction, for both remote doors. It belongs to the whole
// instrument, although its commands name a channel and a port.

inline TScannerModule& PowerCorrectionOf(TRemoteCall& call) {
    PortOf(call);
    return call.Program.ScannerModule;
}

constexpr auto SetPowerCorrection = Of<PowerCorrectionOf, [](TScannerModule& module, bool on) {
    module.Switches.FactoryPowerCorrectionDisabled.Set(!on);
}>;
constexpr auto GetPowerCorrection = Of<PowerCorrectionOf, [](TScannerModule& module) -> bool {
    return !module.Switches.FactoryPowerCorrectionDisabled;
}>;

// The number of records, then the frequency in Hz and the power in dBm of each.
constexpr auto GetPowerTable = Of<PowerCorrectionOf, [](TScannerModule& module) {
    const std::vector<TPowerCalPoint>& table = module.Factory.PowerTable;
    TAsText<std::vector<double>> answer{{static_cast<double>(table.size())}};
    for (const TPowerCalPoint& point : table)
        answer.Numbers.insert(answer.Numbers.end(), {point.Frequency * 1e6, point.Power});
    return answer;
}>;
