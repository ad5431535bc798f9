#include "tests/support/SimulatedHardware.h"

#include <cmath>

#include "instrument/Device.h"

void TSimulatedHardware::SetBandwidth(int mantissa, int exponent) {
    const double hertz = mantissa * std::pow(10, exponent);
    if (hertz >= 1) Bandwidth = static_cast<int>(std::lround(hertz));
}

std::unique_ptr<TSimulatedHardware> MakeSimulatedHardware(int modelIndex, uint32_t seed) {
    switch (KindOfModel(modelIndex)) {
        case TModelKind::F6207:
            return Simulation::Make6207(modelIndex, seed);
        case TModelKind::QJ:
            return Simulation::MakeQJ(modelIndex, seed);
        default:
            return Simulation::MakeZM4800(modelIndex, seed);
    }
}
