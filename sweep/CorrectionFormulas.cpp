#include <cmath>

#include "sweep/Reduction.h"

TComplex CorrectReflection(TComplex m, TComplex er, TComplex ed, TComplex es) noexcept {
    const TComplex denominator = (m - ed) * es + er;
    return IsNearZero(denominator) ? m : Divide(m - ed, denominator);
}

TComplex CorrectTransmission(TComplex m, TComplex s, TComplex es, TComplex et) noexcept {
    return IsNearZero(et) ? m : Divide(m, et) * (1.0 - es * s);
}

double CorrectScalarTransmission(TComplex s, TComplex es, double t, double m) noexcept {
    return t <= 1e-12 ? m : m / t * std::abs(1.0 - s * es);
}
