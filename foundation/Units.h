#pragma once

#include <QString>
#include <array>
#include <cstdint>
#include <vector>

// A unit of a table: its value in the base unit of the table, and its name as shown.
struct TMeasureUnit {
    double Multiplier = 1;
    QString Name;    // at most 7 characters
    QString Symbol;  // the name in English, as data sheets have it in any language
};

// From the largest unit to the smallest.
using TUnitTable = std::vector<TMeasureUnit>;

// What a number is, named after the unit that it is in when none stands behind it.
enum class TQuantity : uint8_t {
    Number,  // without unit
    Scaled,  // in a small power of ten that its caption tells, such as 1e-15 F
    Count,
    Percent,
    Hertz,
    Seconds,
    Nanoseconds,
    Picoseconds,
    Metres,
    Feet,
    Decibels,
    DecibelsPerMetre,
    DecibelsPerGigahertz,
    Dbm,
    Milliwatts,
    Ohms,
    GigaohmsPerSecond,
    Siemens,
    Degrees,
};

// The units that values are shown in, named in the language of the user interface. One for the program: Units().
class TUnits {
public:
    TUnits();
    TUnits(const TUnits&) = delete;
    TUnits& operator=(const TUnits&) = delete;

    // Names all units anew, after the language has changed.
    void Rebuild();

    // The largest unit of which `x`, given in the base unit, is at least one; else the smallest.
    static const TMeasureUnit& BestUnit(const TUnitTable& table, double x);

    // `x` in its best unit. With 0 digits as "###0.######", else as FormatValueWithUnit does.
    static QString FormatWithUnit(int digits, const TUnitTable& table, double x);

    // The units in which a quantity is shown and entered. Their multipliers count from the table's base unit, in which
    // that of the quantity is InBaseUnit(): 1e-12 for picoseconds.
    const TUnitTable& Of(TQuantity quantity) const noexcept;
    static double InBaseUnit(TQuantity quantity) noexcept;
    const QString& NameOf(TQuantity quantity) const noexcept;  // of its own unit

private:
    std::array<TUnitTable, 15> FTables;

public:
    const TUnitTable& FrequencyUnits = FTables[0];        // Hz
    const TUnitTable& TimeUnits = FTables[1];             // s
    const TUnitTable& MetricLengthUnits = FTables[2];     // m
    const TUnitTable& ImperialLengthUnits = FTables[3];   // ft
    const TUnitTable& DecibelUnits = FTables[4];          // dB
    const TUnitTable& DecibelPerMeterUnits = FTables[5];  // dB/m
    const TUnitTable& NoUnits = FTables[6];
    const TUnitTable& PowerDbmUnits = FTables[7];        // dBm
    const TUnitTable& PowerMilliwattUnits = FTables[8];  // mW
    const TUnitTable& ResistanceUnits = FTables[9];      // ohm
    const TUnitTable& ConductanceUnits = FTables[10];    // S
    const TUnitTable& DegreeUnits = FTables[11];         // degree
    const TUnitTable& PercentUnits = FTables[12];        // %
    const TUnitTable& PowerSlopeUnits = FTables[13];     // dB/GHz
    const TUnitTable& LineLossUnits = FTables[14];       // ohm/s
};

TUnits& Units();

// Rounded to so many significant digits; halves go up, also those of negative values. 0 within 1E-47 of 0.
double RoundToSignificant(int digits, double x);

// So many significant digits after a blank or "-", as in " 123.457 dB". Values below 1 lose digits to their zeros;
// whole digits are always complete. What is no number reads "--".
QString FormatValueWithUnit(int digits, const QString& unit, double x);

// As in " 50.12 - j2.500 Ohm".
QString FormatComplexWithUnit(int digits, const QString& unit, double re, double im);
