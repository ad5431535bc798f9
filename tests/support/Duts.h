#pragma once

#include <array>
#include <cstdint>
#include <functional>

#include "foundation/ComplexMaths.h"

// Devices under test for the simulated analyzers. Each is a function of the frequency in MHz, so tests can write their
// own: {1, [](double f) { TScattering s{}; s[0][0] = ...; return s; }}

// Waves that leave port [to] for a wave that enters port [from]; port 1 is index 0.
using TScattering = std::array<std::array<TComplex, 4>, 4>;

struct TDut {
    int Ports = 1;  // 1 to 4
    std::function<TScattering(double f)> S;
    // Frequency converters: at which frequency a wave leaves by another port than it entered. Without it, at its own.
    std::function<double(double f)> Output = {};
};

namespace Duts {

// Ideal standards; the delays are those of the way to the end and back.
TDut Open(double picoseconds = 0);
TDut Short(double picoseconds = 0);
TDut Load();
TDut Thru();

// An open end has a little capacitance: C0 + C1 f + C2 f^2 + C3 f^3, in farad and hertz.
TDut Open(double picoseconds, std::array<double, 4> capacitance);

// Standards of the calibration kit 05CK10A-150 -F-, the third one. Its load and thru are ideal.
constexpr int KitSlot = 2;
TDut KitShort();
TDut KitOpen();

// A matched line. The loss grows with the root of the frequency and holds at 1 GHz.
TDut Line(double picoseconds, double decibel = 0);
// Less than 0 dB amplifies.
TDut Attenuator(double decibel);
// Lossless and matched in its band, with three resonators; frequencies in MHz.
TDut BandPass(double center, double width);
// No two seeds give the same; reciprocal, and never more comes out than goes in. Changes within some 100 MHz.
TDut Random(int ports, uint32_t seed);
// What enters one side leaves the other at another frequency: this much higher, or as the function says, MHz.
TDut Mixer(double shift, double decibel);
TDut Converter(std::function<double(double f)> output, double decibel);

// `second` behind port 2 of `first`. The ports are port 1 of `first`, then those of `second` but its first. Both may be
// converters.
TDut Chain(TDut first, TDut second);

}  // namespace Duts
