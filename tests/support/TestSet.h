#pragma once

#include <array>
#include <cstdint>
#include <random>

#include "tests/support/Duts.h"

// What couplers, cables and receivers of a simulated analyzer do to a measurement. Ports count from 0 here.

// As ratios of a receiver's reading to that of the reference receiver.
struct TErrorTerms {
    // Of the port that drives.
    TComplex Directivity = 0, SourceMatch = 0, ReflectionTracking = 1;
    // Of the port that receives.
    TComplex Leakage = 0, LoadMatch = 0, TransmissionTracking = 1;
};

// A smooth complex function of the frequency, made of a few echoes.
class TEchoes {
public:
    // One strong way with ripple on it.
    static TEchoes Gain(std::mt19937& random, double decibel, double ripple);
    // Reflections without a strong one among them.
    static TEchoes Reflection(std::mt19937& random, double size);

    TComplex operator()(double f) const;

private:
    struct TWay {
        TComplex Strength = 0;
        double Time = 0;  // us
    };
    std::array<TWay, 4> FWays;
};

class TTestSet {
public:
    TTestSet(int ports, double referenceDecibel, uint32_t seed);

    // From now on the ratios are the scattering parameters. The reference stays what it is.
    void MakePerfect() { FPerfect = true; }

    TErrorTerms Terms(int receiver, int source, double f) const;
    // The reading of the reference receiver for a wave of 0 dBm that leaves the port.
    TComplex Reference(int source, double f) const { return FReference[static_cast<size_t>(source)](f); }
    // The readings at all ports, as ratios to the reference.
    std::array<TComplex, 4> Ratios(const TScattering& dut, int source, double f) const;

private:
    int FPorts;
    bool FPerfect = false;
    std::array<TEchoes, 2> FReference, FDirectivity;
    std::array<TEchoes, 4> FMatch, FLoadMatch, FReceiver;
    std::array<std::array<TEchoes, 2>, 4> FLeakage;  // [receiver][source]
};
