#include "commands/Voltmeter.h"

#include "traces/RangeView.h"

std::array<double, 2> VoltmeterReading(const TRangeView& view) {
    return {view.VVMAmplitude(), view.VVMPhase()};
}

std::array<double, 2> VoltmeterReference(const TRangeView& view) {
    return {view.VVMReferenceAmplitude(), view.VVMReferencePhase()};
}

std::vector<double> VoltmeterTable(const TRangeView& view) {
    const bool relative = view.VVMReferenceActive();
    const int count = static_cast<int>(view.VVMTable().size());
    std::vector<double> table{double(relative), double(count)};
    for (int i = 0; i < count; ++i) {
        table.insert(table.end(), {view.VVMTableAmplitude(i), view.VVMTablePhase(i)});
        if (relative) table.insert(table.end(), {view.VVMTableRelAmplitude(i), view.VVMTableRelPhase(i)});
    }
    return table;
}
