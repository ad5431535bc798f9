#pragma once

#include <array>
#include <cstddef>
#include <span>
#include <vector>

// What a person tells about the reference converter: one of three descriptions of its response.
enum class TModelKind { None = -1, Formula, Table, ConstantLoss };

// The response at one frequency.
struct TTableData {
    double Frequency = 0;  // Hz
    double Magnitude = 0;  // dB
    double Phase = 0;      // degrees

    bool operator==(const TTableData&) const = default;
};

// With s = j 2 pi f the formula is
//
//     A exp(s B) (1 + E s + D s² + C s³) / (1 + I s + H s² + G s³ + F s⁴)
//
// where each coefficient is taken times its factor: people enter handy numbers.
constexpr std::size_t CoefficientCount = 9;  // A to I
constexpr std::array<double, CoefficientCount> CoefficientFactors{1,     -1e-9,  1e-30,  1e-21, 1e-12,
                                                                  1e-39, -1e-30, -1e-21, 1e-12};

struct TReferenceModel {
    TModelKind Kind = TModelKind::Formula;
    std::array<double, CoefficientCount> Coefficients{};
    double ConstantLoss = 0;          // dB
    std::vector<TTableData> Table{};  // in any order

    bool operator==(const TReferenceModel&) const = default;
};

// The rows in the order of their frequencies, those of one frequency as they were.
void SortTable(std::vector<TTableData>& table);

// The response at these frequencies, in Hz. Magnitudes lie between -200 and 200 dB, phases within (-180, 180]. Between
// and beyond the rows of a table, which must be sorted, the amplitude and the phase are interpolated; a table without
// rows stands for a device that changes nothing. The model must have a kind.
std::vector<TTableData> EvaluateRefModel(const TReferenceModel& model, std::span<const double> frequencies);
