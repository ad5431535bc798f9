#pragma once

#include <vector>

#include "foundation/ComplexMaths.h"
#include "traces/TraceSettings.h"

// The gate in time: what passes, in seconds of travel.
struct TTimeGate {
    double Start = 0;
    double Stop = 0;
    double EdgeWidth = 0;
    TGatingType GatingType = TGatingType::Bandpass;
};

// The spectrum of the gate's kernel, and what it was made for. Empty at first, made when it is needed.
struct TFreqTimeGate {
    TComplexVector Spectrum;
    TComplexVector Divisor;
    int Points = 0;
    double Step = 0;
    double Width = 0;
    TGatingShape GatingShape = TGatingShape::Normal;
};
