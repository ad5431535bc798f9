#pragma once

#include <QByteArray>

class TDevice;

// What exported tables have in common. Their lines end with CR LF.

// Nine significant digits, as in 1.23456789E+01 and -4.50000000E-03.
QByteArray ExportNumber(double value);

// With a blank in place of the sign, so that columns line up.
QByteArray PaddedNumber(double value);

// Comment lines that tell which analyzer has measured, and the time of the export.
QByteArray ExportHead(const TDevice& device);
