#pragma once

#include <cstdint>
#include <vector>

// What the point search of the ZM4800 family works on: the fractions that its synthesizers can be set to, and an index
// that leads from a frequency offset to the fractions near it. Built once at the start; other families leave it empty.

// A fraction as the synthesizer takes it: FRAC and MOD. Two million of them are kept, so the quotient is formed on use.
struct CMult {
    uint16_t Numerator = 0;
    uint16_t Modulus = 1;

    double Fraction() const noexcept { return static_cast<double>(Numerator) / Modulus; }
};

// All different fractions with a modulus and a value inside the limits, ascending.
struct TMultiplierBase {
    std::vector<CMult> Table;
    bool Built = false;
    double MinModulus = 0;
    double MaxModulus = 0;
    double MaxFraction = 1;
    double MinFraction = 0;

    int Count() const noexcept { return static_cast<int>(Table.size()); }

    // Does nothing when the table stands for these limits already. Moduli reach from 1 to 65535, fractions from 0 to
    // below 1; with other limits, or fewer than two fractions between them, the table stays empty and not built.
    void BuildMultiplierTable(double minModulus, double maxModulus, double maxFraction, double minFraction);
};

// One bucket of the index: the entries Last - Count + 1 to Last of the table.
struct CAdr {
    int Last = -1;
    int Count = 0;
};

// The offsets from 0 Hz to the comparison frequency in buckets of equal width; offset x lies in bucket x / BucketWidth.
struct TAddressBase {
    bool Built = false;
    std::vector<CAdr> Buckets;
    double BucketWidth = 0;       // Hz
    double CompareFrequency = 0;  // Hz

    // Does nothing when the index stands for this table and frequency already. Without a built table, or with
    // an invalid frequency, the index is empty and not built.
    void BuildAddressIndex(const TMultiplierBase& multipliers, double compareHz);

private:
    const CMult* FTable = nullptr;  // tells one table from another; never followed
};

struct TSynthesizerBase {
    TMultiplierBase Multipliers;
    TAddressBase Addresses;
};
