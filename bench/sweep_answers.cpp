#include <benchmark/benchmark.h>

#include <QtEndian>
#include <cmath>
#include <memory>
#include <vector>

#include "instrument/Instrument.h"
#include "model/Range.h"
#include "sweep/Reduction.h"
#include "sweep/ScannerModule.h"

// From an answer of the instrument to a corrected point, with a user calibration. An analyzer sends up to 100,000
// answers a second.

namespace {

constexpr int Points = 16001;

const TComplex Er(0.9, -0.2), Ed(0.03, 0.01), Es(-0.1, 0.05), Et(0.5, 0.7), Ex(0.002, 0.001);

TCalRange Calibration() {
    TCalRange terms = TCalRangeFromFrequencies(std::vector<double>{0.1, 2000});
    for (int i = 0; i < 2; ++i) {
        terms.SetPortTerm1(0, i, Er);
        terms.SetPortTerm2(0, i, Ed);
        terms.SetPortTerm3(0, i, Es);
        terms.SetPathTerm1(1, 0, i, Et);
        terms.SetPathTerm2(1, 0, i, Ex);
    }
    terms.SetCalType(0, 0, TCalMethod::FullOnePort);
    terms.SetCalType(1, 0, TCalMethod::EnhancedResponse);
    return terms;
}

std::vector<TReply> Answers() {
    std::vector<TReply> answers(Points);
    for (int i = 0; i < Points; ++i) {
        TReply& answer = answers[static_cast<size_t>(i)];
        qToLittleEndian(static_cast<uint16_t>(i), answer.Bytes.data());
        const float readings[] = {0.3F, 0.1F, static_cast<float>(std::cos(i)), static_cast<float>(std::sin(i)),
                                  0.7F, 0.7F};
        for (size_t n = 0; n < 6; ++n) qToLittleEndian(readings[n], &answer.Bytes[4 + 4 * n]);
    }
    return answers;
}

void AnswersToPoints(benchmark::State& state) {
    TInstrument instrument(0);
    TCalKitsModule kits(instrument);
    TScannerModule module(kits);
    const std::unique_ptr<TRange> range(New<TRange>(&module.Scanner, kits));
    range->SetPoints(Points);
    range->SetActive(true);
    range->SetAverageEnabled(state.range(0) != 0);
    range->BuildCalRange(std::make_shared<const TCalRange>(Calibration()));
    module.Scanner.RebuildScanList();
    module.Scanner.EnsureScanList();
    const std::vector<TReply> answers = Answers();
    for (auto _ : state)
        for (const TReply& answer : answers) module.Scanner.ProcessAnswer(answer);
    if (range->CurrentPoint != Points - 1) state.SkipWithError("points are missing");
    state.SetItemsProcessed(state.iterations() * Points);
}
BENCHMARK(AnswersToPoints)->ArgName("averaging")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

// Reference: nothing but the arithmetic of the two corrections.
void BareArithmetic(benchmark::State& state) {
    const std::vector<TReply> answers = Answers();
    std::vector<TComplex> s11(Points), s21(Points);
    for (auto _ : state) {
        for (size_t i = 0; i < answers.size(); ++i) {
            const TReply& answer = answers[i];
            const TComplex r(answer.Float(20), answer.Float(24));
            const TComplex wave = Divide({answer.Float(4), answer.Float(8)}, r) - Ed;
            s11[i] = Divide(wave, wave * Es + Er);
            s21[i] = Divide(Divide({answer.Float(12), answer.Float(16)}, r) - Ex, Et) * (1.0 - Es * s11[i]);
        }
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * Points);
}
BENCHMARK(BareArithmetic)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
