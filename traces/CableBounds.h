#pragma once

#include "model/SettingKeys.h"

// What a cable can be like, in the list of cables and in a channel that makes up for its losses.
constexpr TBounds VelocityFactorBounds{0.01, 1};
constexpr TBounds CableLossBounds{0, 1000};                // dB/m
constexpr TBounds CableLossFrequencyBounds{0.001, 10000};  // MHz
