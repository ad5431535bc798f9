#pragma once

#include <vector>

#include "foundation/ComplexMaths.h"
#include "traces/TraceSettings.h"

// The Kaiser window of a trace or memory, and what it was made for. Empty at first, made when it is needed.
struct TKaiserWindow {
    std::vector<double> Values;
    int Count = 0;
    double Beta = 0;
    TResponseType Mode = TResponseType::Bandpass;
};
