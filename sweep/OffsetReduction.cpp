#include <cmath>

#include "model/Range.h"
#include "sweep/FamilyDriver.h"
#include "sweep/Reduction.h"
#include "sweep/ScannerModule.h"

namespace {

// What the factory knows about the receivers at the frequencies of the two ports.
struct TOffsetTerms {
    double Factor1 = 1;  // receiver factor at the frequency of port 1
    double Factor2 = 1;  // at that of port 2
    TPairTerms Terms;    // port terms at port 1, tracking at port 2
};

TOffsetTerms TermsAt(const TScannerModule& module, const TRange& range, int point) {
    TOffsetTerms result;
    if (module.Switches.ReceiverCorrectionDisabled) return result;
    const TFamilyDriver& driver = module.Driver();
    const double f = range.Points().Frequency[static_cast<size_t>(point)];
    const double f1 = range.PortFrequency(0, f);
    const double f2 = range.PortFrequency(1, f);
    result.Factor1 = driver.ReceiverFactorAt(f1);
    result.Factor2 = driver.ReceiverFactorAt(f2);
    result.Terms = driver.OffsetTerms(f1, f2);
    return result;
}

}  // namespace

void ProcessFOMBlock(TScannerModule& module, TRange& range, int pass, int point, TComplex r, TComplex b, TComplex a) {
    const auto [factor1, factor2, terms] = TermsAt(module, range, point);
    const bool system = !module.Switches.SystemCorrectionDisabled;
    const bool averaging = range.Settings().AverageEnabled;
    const int count = range.AverageCounter();
    TFPoints& points = range.MutablePoints();
    TComplex& reference = points.Aux[0][static_cast<size_t>(point)];

    if (pass == 0) {
        // The reflection, with the receivers at the frequency of port 1. The stored reading is scaled by the factor of
        // port 2 all the same, and the terms with it, so that S11 does not depend on it.
        const TComplex phase = Divide(std::abs(r), r);
        const TComplex scale = Divide(factor2, terms.PortTerm1);
        a = Average(points.Raw.At(0, 0, point), a * phase * scale, averaging, count);
        reference = Average(reference, r * phase * factor1, averaging, count);
        points.Raw.Set(0, 0, point, a);
        TComplex s11 = Divide(a, reference);
        if (system) {
            const TComplex rescale = scale / factor1;
            s11 = CorrectReflection(s11, terms.PortTerm1 * rescale, terms.PortTerm2 * rescale, terms.PortTerm3);
        }
        points.Corrected.Set(0, 0, point, s11);
        return;
    }

    // The transmission: waves of different frequencies have no common phase, only the magnitude counts. Its tracking
    // is in the stored reading.
    const TComplex wave = std::abs(b) * Divide(factor2, terms.PathTerm1);
    b = Average(points.Raw.At(1, 0, point), wave, averaging, count);
    points.Raw.Set(1, 0, point, b);
    double s21 = std::abs(Divide(b, reference));
    if (system) s21 = CorrectScalarTransmission(points.Corrected.At(0, 0, point), terms.PortTerm3, 1, s21);
    points.Corrected.Set(1, 0, point, s21);
    if (!range.PowerMeasurement()) range.FinishPoint(0, point);
}
