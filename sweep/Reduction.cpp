#include "sweep/Reduction.h"

#include <algorithm>
#include <cmath>

#include "instrument/Frames.h"
#include "model/Range.h"
#include "sweep/FamilyDriver.h"
#include "sweep/ScannerModule.h"

TComplex Average(TComplex stored, TComplex value, bool enabled, int count) noexcept {
    // The empty value of a point and an invalid reading do not enter the mean.
    constexpr double empty = 1e-10;
    const bool usable = std::isfinite(stored.real()) && std::isfinite(stored.imag()) &&
                        std::norm(stored) >= empty * empty && std::norm(value) >= empty * empty;
    if (!enabled || !usable) return value;
    const double n = count;
    return (stored * n + value) / (n + 1);
}

double ProcessMeasuredAnswer(TScannerModule& module, TRange& range, int point, const TReply& answer) {
    const auto reading = [&](int byte) {
        const TComplex value(answer.Float(byte), answer.Float(byte + 4));
        return value == 0.0 ? TComplex(1e-9, 1e-9) : value;
    };
    const TComplex a = reading(4);
    const TComplex b = reading(12);
    const TComplex r = reading(20);
    ProcessMeasuredBlock(module, range, answer.Code() >> 15, point, r, b, a);
    return std::max(std::norm(a), std::norm(b));
}

void ProcessMeasuredBlock(TScannerModule& module, TRange& range, int pass, int point, TComplex r, TComplex b,
                          TComplex a) {
    const TRangeSettings& settings = range.Settings();
    if (settings.FOMState) {
        ProcessFOMBlock(module, range, pass, point, r, b, a);
        return;
    }
    const TCorrectionSwitches& switches = module.Switches;

    // Phases count from the reference receiver.
    const TComplex phase = Divide(std::abs(r), r);
    a *= phase;
    b *= phase;
    r *= phase;

    TComplex er = 1, ed = 0, es = 0, et = 1;
    if (const TCalRange* const terms = range.FactoryTerms(); terms && !switches.SystemCorrectionDisabled) {
        er = terms->PortTerm1().At(0, 0, point);
        ed = terms->PortTerm2().At(0, 0, point);
        es = terms->PortTerm3().At(0, 0, point);
        et = terms->PathTerm1().At(1, 0, point);
    }

    // The stored readings are powers at the ports: tracking goes into them here and leaves the terms.
    if (!switches.ReceiverCorrectionDisabled) {
        const double k = range.ReceiverCorrections[static_cast<size_t>(point)];
        a *= Divide(k, er);
        b *= Divide(k, et);
        r *= k;
        ed = Divide(ed, er);
        er = 1;
        et = 1;
    }

    TFPoints& points = range.MutablePoints();
    const int count = range.AverageCounter();
    const auto average = [&](TComplex stored, TComplex value) {
        return Average(stored, value, settings.AverageEnabled, count);
    };
    a = average(points.Raw.At(0, 0, point), a);
    b = average(points.Raw.At(1, 0, point), b);
    TComplex& reference = points.Aux[0][static_cast<size_t>(point)];
    reference = average(reference, r);
    points.Raw.Set(0, 0, point, a);
    points.Raw.Set(1, 0, point, b);

    TComplex s11 = Divide(a, reference);
    TComplex s21 = Divide(b, reference);
    if (!switches.SystemCorrectionDisabled) {
        s11 = CorrectReflection(s11, er, ed, es);
        s21 = CorrectTransmission(s21, s11, es, et);
    }
    ApplyUserCorrection(module, range, point, s11, s21);
    points.Corrected.Set(0, 0, point, s11);
    points.Corrected.Set(1, 0, point, s21);
    if (!range.PowerMeasurement()) range.FinishPoint(0, point);
}

void UpdatePointCorrections(TScannerModule& module, TRange& range) {
    const TFamilyDriver& driver = module.Driver();
    const std::vector<double>& frequencies = range.Points().Frequency;
    range.ReceiverCorrections.resize(frequencies.size());
    std::ranges::transform(frequencies, range.ReceiverCorrections.begin(),
                           [&driver](double f) { return driver.ReceiverFactorAt(f); });
    range.SetFactoryTerms(driver.FactoryTerms());
}
