#pragma once

#include <vector>

#include "model/Intervals.h"

// The frequencies at which the factory data of the 6207 family are measured, Hz.

constexpr int FactoryGridTypes = 19;
// Nothing lies between the two sides of a switch: neighbours that are nearer to each other than this.
constexpr double SwitchWidth = 2.001;

// By the type that stands in the data, from 1 on. Empty for another one, and when the grid does not fit into the range
// of the instrument.
std::vector<double> FactoryGrid(int type, double maxFrequency);

// Where a frequency lies in a grid of at least two points. Outside the grid the first or last interval is extended.
TGridPlace FindPlace(const std::vector<double>& grid, double f) noexcept;
