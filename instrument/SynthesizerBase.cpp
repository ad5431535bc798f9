#include "instrument/SynthesizerBase.h"

#include <cmath>

#include "foundation/TextConversions.h"

void TMultiplierBase::BuildMultiplierTable(double minModulus, double maxModulus, double maxFraction,
                                           double minFraction) {
    if (Built && minModulus == MinModulus && maxModulus == MaxModulus && minFraction == MinFraction &&
        maxFraction == MaxFraction)
        return;
    Built = false;
    Table = {};
    MinModulus = std::floor(minModulus);
    MaxModulus = std::floor(maxModulus);
    MaxFraction = maxFraction;
    MinFraction = minFraction;
    if (!(MinModulus >= 1 && MinModulus <= MaxModulus && MaxModulus <= 0xFFFF && minFraction >= 0 && maxFraction < 1))
        return;

    // The Farey sequence: all reduced fractions up to a denominator, ascending and each once. Two neighbours give the
    // next one. A fraction is of use when a multiple of its denominator is a modulus.
    const int least = ToInt(MinModulus);
    const int most = ToInt(MaxModulus);
    std::vector<CMult> table;
    int a = 0, b = 1, c = 1, d = most;
    for (;;) {
        const double fraction = static_cast<double>(a) / b;
        if (fraction > maxFraction) break;
        const int factor = (least + b - 1) / b;
        if (fraction >= minFraction && factor * b <= most)
            table.push_back({static_cast<uint16_t>(factor * a), static_cast<uint16_t>(factor * b)});
        const int steps = (most + b) / d;
        const int nextA = steps * c - a;
        const int nextB = steps * d - b;
        a = c;
        b = d;
        c = nextA;
        d = nextB;
    }
    if (table.size() < 2) return;
    table.shrink_to_fit();
    Table = std::move(table);
    Built = true;
}

void TAddressBase::BuildAddressIndex(const TMultiplierBase& multipliers, double compareHz) {
    const std::vector<CMult>& table = multipliers.Table;
    if (Built && FTable == table.data() && compareHz == CompareFrequency) return;
    Built = false;
    Buckets = {};
    FTable = nullptr;
    if (!multipliers.Built || !(compareHz > 0 && std::isfinite(compareHz))) return;

    // Twice the mean distance of two entries. The sums are formed step by step: their rounding decides in which bucket
    // an entry at an edge lies, and so the order in which settings are tried.
    double sum = 0;
    double previous = table.front().Fraction();
    for (size_t i = 1; i < table.size(); ++i) {
        const double fraction = table[i].Fraction();
        sum += (fraction - previous) * compareHz;
        previous = fraction;
    }
    BucketWidth = 2 * sum / static_cast<double>(table.size() - 1);

    size_t count = 0;
    for (double x = 0; x < compareHz; x += BucketWidth) ++count;
    Buckets.resize(count);
    for (size_t i = 0; i < table.size(); ++i) {
        CAdr& bucket = Buckets[static_cast<size_t>(ToInt(compareHz * table[i].Fraction() / BucketWidth))];
        bucket.Last = static_cast<int>(i);
        ++bucket.Count;
    }
    CompareFrequency = compareHz;
    FTable = table.data();
    Built = true;
}
