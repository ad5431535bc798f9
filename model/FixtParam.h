#pragma once

#include <QString>
#include <span>
#include <vector>

#include "foundation/ComplexMaths.h"
#include "model/Intervals.h"

struct TTwoPort {
    TComplex S11, S21, S12, S22;
};

// A device of which only these two were measured, as most devices are: backwards it lets through as much as forwards,
// or the reciprocal of it when it amplifies, and its port 2 is matched.
TMatrix2x2 DeviceWith(const TComplex& s11, const TComplex& s21) noexcept;

// Measured or stored data of a network with one or two ports. Ask PointCount() before using it.
class TFixtParam {
public:
    const std::vector<double>& Frequencies() const noexcept { return FFrequencies; }  // MHz, in the order given
    const std::vector<TComplex>& S11() const noexcept { return FS11; }                // also the data of a one-port
    const std::vector<TComplex>& S21() const noexcept { return FS21; }
    const std::vector<TComplex>& S12() const noexcept { return FS12; }
    const std::vector<TComplex>& S22() const noexcept { return FS22; }
    bool TwoPort() const noexcept { return FTwoPort; }
    double Impedance() const noexcept { return FImpedance; }  // ohm, that the data are relative to; 0: the system's

    void Clear() noexcept;
    // 0 when there are no data or the columns have different lengths.
    int PointCount() const noexcept;
    // Whether the frequencies grow by equal ratios; otherwise they count as growing by equal steps.
    bool IsLogarithmic() const noexcept;

    // Frequencies in Hz. Fewer than two points, or columns of different lengths, leave the network empty.
    void SetOnePortData(std::span<const double> hz, std::span<const TComplex> values);
    void SetTwoPortData(std::span<const double> hz, std::span<const TComplex> s11, std::span<const TComplex> s21,
                        std::span<const TComplex> s12, std::span<const TComplex> s22);
    // Of the data that were set; 0 and less stand for that of the system.
    void SetImpedance(double ohm) noexcept;

    // At many frequencies: magnitude and phase between the two points around each; outside the data the first or last
    // interval is extended. 1e-8 without data. A one-port has no transmission: 0.
    std::vector<TTwoPort> TwoPortAt(std::span<const double> mhz) const;
    // The same relative to these impedances.
    std::vector<TTwoPort> TwoPortAt(std::span<const double> mhz, double systemZ0, const TPortImpedances& ohm) const;

    // Read a Touchstone file; false when it is invalid, and the network is empty then. ReadTouchstone goes by the
    // extension: .s1p or anything else.
    bool ReadTouchstone1Port(const QString& fileName);
    bool ReadTouchstone2Port(const QString& fileName);
    bool ReadTouchstone(const QString& fileName);
    // A network that can be taken away or added: the file has to tell both ways through it.
    bool ReadFixture(const QString& fileName);

private:
    // Whether S12 and S22 are there. Analyzers that drive one port only leave them empty in their files.
    bool BothWays() const noexcept;
    const std::vector<double>& SearchGrid() const noexcept { return FHighest.empty() ? FFrequencies : FHighest; }
    std::vector<TGridPlace> PlacesOf(std::span<const double> mhz) const;
    std::vector<TComplex> ColumnAt(const std::vector<TComplex>& column, std::span<const TGridPlace> places) const;
    void SetFrequencies(std::span<const double> hz);

    std::vector<double> FFrequencies;
    // The highest frequency up to each point: where a search from the first point on would stop. Empty when the
    // frequencies ascend and say that themselves.
    std::vector<double> FHighest;
    std::vector<TComplex> FS11, FS21, FS12, FS22;
    bool FTwoPort = false;
    double FImpedance = 0;
};
