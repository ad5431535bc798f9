#pragma once

#include <QByteArray>
#include <array>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "instrument/Frames.h"
#include "tests/support/TestSet.h"

// The electronics inside the simulated analyzers, one class for each family. Tests use SimulatedAnalyzer.h.

// How an instrument stands while it measures a point. Frequencies in MHz, 0 where an oscillator does not work.
struct TTuning {
    int Port = 0;       // that drives, from 0
    double Source = 0;  // what leaves it
    double Level = 0;   // dBm
    double Received = 0;
    // A second frequency that comes through weakly.
    double Image = 0;
    double ImageGain = 0;
    // Of the ways from the ports to the converters, and of the reference's.
    std::array<TComplex, 4> PortGain = {1, 1, 1, 1};
    TComplex ReferenceGain = 1;
};

class TSimulatedHardware {
public:
    TSimulatedHardware(int ports, double referenceDecibel, uint32_t seed) : TestSet(ports, referenceDecibel, seed) {}
    virtual ~TSimulatedHardware() = default;

    // Frames that measure nothing.
    virtual void TakeSettings(const TCmdRequest& frame) = 0;
    // Frames that measure a point, and closing frames, which tune only.
    virtual TTuning Tune(const TCmdRequest& frame) = 0;
    // The readings of a point, in the order of the answer: a port from 0 or Reference.
    static constexpr int Reference = -1;
    virtual std::vector<int> Receivers(int source) const = 0;
    // What comes instead of readings.
    virtual std::optional<uint16_t> OscillatorCode(const TCmdRequest& /*frame*/) { return std::nullopt; }

    // The instrument's memory as the factory has filled it, from address 0.
    virtual QByteArray Memory(uint32_t serial) const = 0;

    TTestSet TestSet;
    int Bandwidth = 10000;  // Hz
    bool SourceOn = true;
    // Why points are noise.
    std::vector<std::string> Complaints;
    void Complain(const std::string& text) {
        if (Complaints.size() < 20) Complaints.push_back(text);
    }

protected:
    // The digits and the power of ten of a filter's width.
    void SetBandwidth(int mantissa, int exponent);
};

std::unique_ptr<TSimulatedHardware> MakeSimulatedHardware(int modelIndex, uint32_t seed);

namespace Simulation {

std::unique_ptr<TSimulatedHardware> MakeZM4800(int modelIndex, uint32_t seed);
std::unique_ptr<TSimulatedHardware> Make6207(int modelIndex, uint32_t seed);
std::unique_ptr<TSimulatedHardware> MakeQJ(int modelIndex, uint32_t seed);

}  // namespace Simulation
