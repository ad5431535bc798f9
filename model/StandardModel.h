#pragma once

#include <span>
#include <vector>

#include "model/CalKit.h"

// What a standard in a given place of a kit does to a wave, by its data or its model, in a system of `systemZ0` ohm: in
// the thru's place the transmission from port 1 to port 2, in the others the reflection.
std::vector<TComplex> StandardResponse(const TCalStdValues& standard, TKitStandard place, std::span<const double> mhz,
                                       double systemZ0);
