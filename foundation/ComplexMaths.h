#pragma once

#include <array>
#include <cmath>
#include <complex>
#include <cstddef>
#include <span>
#include <vector>

// Complex numbers and small matrices beyond what the standard library has. All are values.

using TComplex = std::complex<double>;
using TComplexVector = std::vector<TComplex>;

// Whether both parts are within 1E-12 of 0: a value whose phase means nothing.
inline bool IsNearZero(const TComplex& z) noexcept {
    return std::abs(z.real()) <= 1e-12 && std::abs(z.imag()) <= 1e-12;
}

// The parts one after the other, in place: a complex number is an array of two by the rules of the language.
inline std::span<const double> PartsOf(std::span<const TComplex> values) noexcept {
    return {reinterpret_cast<const double*>(values.data()), 2 * values.size()};
}
// The other way round. An odd number at the end is left out.
inline TComplexVector FromParts(std::span<const double> numbers) {
    TComplexVector values(numbers.size() / 2);
    for (size_t i = 0; i < values.size(); ++i) values[i] = {numbers[2 * i], numbers[2 * i + 1]};
    return values;
}

// a / b without the overflow of the plain formula. Not a number when b is 0, so that no term that is missing looks like
// a result.
inline TComplex Divide(const TComplex& a, const TComplex& b) noexcept {
    if (std::abs(b.real()) > std::abs(b.imag())) {
        const double ratio = b.imag() / b.real();
        const double divisor = b.real() + ratio * b.imag();
        return {(a.real() + a.imag() * ratio) / divisor, (a.imag() - a.real() * ratio) / divisor};
    }
    const double ratio = b.real() / b.imag();
    const double divisor = b.imag() + ratio * b.real();
    return {(a.real() * ratio + a.imag()) / divisor, (a.imag() * ratio - a.real()) / divisor};
}

// From z1 at t = 0 to z2 at t = 1: magnitude and phase move linearly, the phase the shorter way round. On a straight
// line when one of them is near zero. Other t extrapolate. For many places between the same two values.
class TPolarSegment {
public:
    TPolarSegment() = default;
    TPolarSegment(const TComplex& z1, const TComplex& z2) noexcept;

    TComplex At(double t) const noexcept;

private:
    bool FStraight = true;
    TComplex FStart, FWay;  // unless straight, the way is growth in parts of the magnitude, and turn
};

inline TComplex InterpolateComplexPolar(const TComplex& z1, const TComplex& z2, double t) noexcept {
    return TPolarSegment(z1, z2).At(t);
}

// N rows of N elements, reached by m(row, column) from 0.
template <std::size_t N>
struct TMatrix {
    std::array<TComplex, N * N> Elements{};

    TComplex& operator()(std::size_t row, std::size_t column) noexcept { return Elements[row * N + column]; }
    const TComplex& operator()(std::size_t row, std::size_t column) const noexcept {
        return Elements[row * N + column];
    }
};
using TMatrix2x2 = TMatrix<2>;  // {{m11, m12, m21, m22}}
using TMatrix3x3 = TMatrix<3>;
using TVector3 = std::array<TComplex, 3>;

template <std::size_t N>
TMatrix<N> operator*(const TMatrix<N>& a, const TMatrix<N>& b) noexcept {
    TMatrix<N> product;
    for (std::size_t i = 0; i < N; ++i)
        for (std::size_t k = 0; k < N; ++k)
            for (std::size_t j = 0; j < N; ++j) product(i, j) += a(i, k) * b(k, j);
    return product;
}

template <std::size_t N>
std::array<TComplex, N> operator*(const TMatrix<N>& a, const std::array<TComplex, N>& b) noexcept {
    std::array<TComplex, N> product{};
    for (std::size_t i = 0; i < N; ++i)
        for (std::size_t k = 0; k < N; ++k) product[i] += a(i, k) * b[k];
    return product;
}

template <std::size_t N>
TMatrix<N> operator-(TMatrix<N> a, const TMatrix<N>& b) noexcept {
    for (std::size_t i = 0; i < a.Elements.size(); ++i) a.Elements[i] -= b.Elements[i];
    return a;
}

// A determinant near zero counts as 1E-9: the inverse is large then, but finite.
TMatrix2x2 Invert(const TMatrix2x2& m) noexcept;

// Not a number in every element when the determinant is 0.
TMatrix3x3 Invert(const TMatrix3x3& m) noexcept;

// Scattering to cascadable transfer form and back: (a1, b1) = T (b2, a2). A chain of two-ports has the product of their
// T in the order of the chain. A transmission near zero counts as 1E-9.
TMatrix2x2 SToTMatrix(const TMatrix2x2& s) noexcept;
TMatrix2x2 TToSMatrix(const TMatrix2x2& t) noexcept;

// What the S-parameters at two ports are relative to, in ohm.
using TPortImpedances = std::array<double, 2>;
// The same device, or the same reflection, relative to other impedances.
TMatrix2x2 ChangeImpedances(const TMatrix2x2& s, const TPortImpedances& from, const TPortImpedances& to) noexcept;
TComplex ChangeImpedance(const TComplex& reflection, double from, double to) noexcept;
