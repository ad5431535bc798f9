#pragma once

#include <QString>

#include "model/CalKits.h"

// The calibration kits as remote clients see them. All channels share them.

// A number of a standard. Capacitances and inductances count in the units that people enter them in, everything else in
// SI units.
double KitTerm(const TCalStd& standard, TStdTerm term);
void SetKitTerm(TCalStd& standard, TStdTerm term, double value);

// Files of the kit that a client counts as `n`. Throw TAbortError 114 when there is none, 200 when the file holds no
// kit.
void ImportKit(TCalKitsModule& kits, int n, const QString& name);
void ExportKit(const TCalKitsModule& kits, int n, const QString& name);
