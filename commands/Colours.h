#pragma once

#include <array>
#include <span>

#include "foundation/Colors.h"

// Colours as remote clients name them: red, green, blue.

std::array<int, 3> ColourTriple(TColor colour);

// Fractions are cut off; what a number has above 255 goes into the next colour. Throws TAbortError 220 unless there are
// three numbers.
TColor ColourFrom(std::span<const double> numbers);
