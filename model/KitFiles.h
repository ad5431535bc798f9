#pragma once

#include <optional>

#include "model/CalKit.h"

class TFastIni;

// Kit files: settings text with a section for the kit and one for each standard. The measured data of a standard lie in
// a section of their own, a point to a line: the frequency in Hz, then the parts of S11, or of S11, S21, S12 and S22.

void WriteKit(TFastIni& ini, const TCalKit& kit);

// None when the store holds no kit in this form. What a standard lacks is taken from the defaults of `kit`.
std::optional<TKitContent> ReadKit(const TFastIni& ini, const TCalKit& kit);

// A standard as kit files of the sibling programs have it.
TCalStdValues ReadForeignStandard(const TFastIni& ini, const QString& section);
