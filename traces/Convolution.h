#pragma once

#include <cmath>
#include <cstddef>
#include <functional>
#include <memory>
#include <span>

#include "foundation/ComplexMaths.h"

template <class T>
class kissfft;

// out[n] = sum over m of in[m] x kernel(n - m), in O(N log N). The kernel's spectrum is worked out once.
class TConvolution {
public:
    TConvolution(int inputs, int outputs, const std::function<TComplex(int)>& kernel);

    void Apply(std::span<const TComplex> in, std::span<TComplex> out) const;

    size_t Bytes() const noexcept { return FSpectrum.size() * sizeof(TComplex); }

private:
    std::shared_ptr<const kissfft<double>> FTransform;  // of one length for all that use it
    TComplexVector FSpectrum;
};

// A single invalid reading would spoil every result of a transform, so it counts as 0.
inline TComplex FiniteOrZero(const TComplex& z) noexcept {
    return std::isfinite(z.real()) && std::isfinite(z.imag()) ? z : TComplex();
}
