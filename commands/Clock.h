#pragma once

#include <array>
#include <span>

// The clock of the computer: local date and time.

std::array<int, 3> Date();  // year, month, day
std::array<int, 3> Time();  // hour, minute, second

// Fractions are cut off. An impossible date changes nothing, and neither does a program without the right to set the
// clock; nobody is told. They throw TAbortError 220 unless there are three numbers.
void SetDate(std::span<const double> date);
void SetTime(std::span<const double> time);
