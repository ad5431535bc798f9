#pragma once

#include <cstdint>
#include <vector>

// How the oscillators of the QJ family are tuned. One oscillator covers its range in seven bands that overlap. Within a
// band a capacitor code tunes it coarsely: the higher the frequency, the lower the code. The table starts from an
// estimate and takes up what the instrument finds. Frequencies are in MHz.

constexpr double VcoBandMargin = 50;  // that a band reaches beyond its nominal ends
constexpr double VcoCodeStep = 2;     // from one code of the table to the next
constexpr int MaxVcoCode = 183;

struct TVCO_DATA {
    TVCO_DATA(int id, double start, double stop);

    double FrequencyOf(int step) const noexcept { return Start + step * VcoCodeStep; }
    // The step nearest to a frequency, limited to those of the band.
    int StepAt(double f) const noexcept;
    // Whether the oscillator reaches the frequency in this band, as far as is known.
    bool Locks(double f) const noexcept;

    double Start, Stop;          // with the margins
    double BandStart, BandStop;  // where the band is chosen by frequency
    int Count;                   // of steps
    int Id;                      // 1..7
    std::vector<uint8_t> CodeA;  // code of each step, 0..183
    std::vector<uint8_t> CodeB;  // 1 when the oscillator locks there
};

class TVCO_CAL {
public:
    TVCO_CAL();

    const std::vector<TVCO_DATA>& Bands() const noexcept { return FBands; }

    // The id of the band for a frequency. One in which the oscillator does not lock there is passed over when a
    // neighbour can do it.
    int FindBand(double f) const noexcept;
    // The code for a frequency in a band.
    int GetCode(int id, double f) const noexcept;

    // ---- Measurement. Steps count through all bands, one after the other

    struct TStep {
        int Id;
        double Frequency;
    };
    int StepCount() const noexcept;
    std::vector<TStep> Steps() const;
    // The code that the instrument has found; any other number tells that the oscillator does not lock.
    void StoreCode(int step, int code) noexcept;
    // Lets two bands meet where the oscillator is equally far from the end of both.
    void AlignBands() noexcept;

private:
    std::vector<TVCO_DATA> FBands;
};
