#pragma once

#include <QByteArray>

// Numbers of exported tables: nine significant digits, as in 1.23456789E+01 and -4.50000000E-03.
QByteArray ExportNumber(double value);

// With a blank in place of the sign, so that columns line up.
QByteArray PaddedNumber(double value);
