// The passes over the points of a trace at the longest sweep, each beside what it cannot do without.

#include <benchmark/benchmark.h>

#include <cmath>
#include <kissfft/kissfft.hh>
#include <random>

#include "traces/Smoothing.h"
#include "traces/TimeGate.h"
#include "traces/TimeTransform.h"
#include "traces/TraceMath.h"

namespace {

constexpr int Count = 200'001;

TComplexVector Response() {
    std::minstd_rand random(1);
    TComplexVector values;
    for (int i = 0; i < Count; ++i)
        values.push_back(std::polar(0.1 + static_cast<double>(random() % 1000) * 1e-5, -i * 0.01));
    return values;
}

const TLinearSweep Sweep{9e9 / Count, 9e9, Count, {}};

void ReferenceTwoTransforms(benchmark::State& state) {
    constexpr size_t length = 405'000;
    const kissfft<double> transform(length, false);
    TComplexVector in = Response(), out(length);
    in.resize(length);
    for (auto _ : state) {
        transform.transform(in.data(), out.data());
        transform.transform(out.data(), in.data());
        benchmark::DoNotOptimize(in.data());
    }
}

void Transform(benchmark::State& state) {
    TTraceSettings settings;
    settings.ResponseType = static_cast<TResponseType>(state.range(0));
    settings.EnableGating = state.range(1) != 0;
    const TComplexVector in = Response();
    TComplexVector out(in.size());
    for (auto _ : state) {
        TransformToTime(settings, Sweep, 0, in, out);
        benchmark::DoNotOptimize(out.data());
    }
}

void Gate(benchmark::State& state) {
    const TComplexVector in = Response();
    TComplexVector out(in.size());
    for (auto _ : state) {
        GateFrequencies({}, Sweep, in, out);
        benchmark::DoNotOptimize(out.data());
    }
}

void ReferenceLogarithms(benchmark::State& state) {
    const TComplexVector in = Response();
    std::vector<double> out(in.size());
    for (auto _ : state) {
        for (size_t i = 0; i < in.size(); ++i) out[i] = std::log(std::norm(in[i]));
        benchmark::DoNotOptimize(out.data());
    }
}

void FormatAndSmooth(benchmark::State& state) {
    const TComplexVector in = Response();
    TComplexVector formatted(in.size()), out(in.size());
    const TFormatRules rules({}, false, 50, 50);
    const int reach = SmoothingReach(Count, 1);
    for (auto _ : state) {
        FormatPoints(rules, {}, in, formatted, 0, Count - 1);
        SmoothPairs(rules.Format, reach, formatted, out, 0, Count - 1);
        benchmark::DoNotOptimize(out.data());
    }
}

}  // namespace

BENCHMARK(ReferenceTwoTransforms)->Unit(benchmark::kMillisecond);
BENCHMARK(Transform)->ArgsProduct({{0, 1, 2}, {0, 1}})->Unit(benchmark::kMillisecond);
BENCHMARK(Gate)->Unit(benchmark::kMillisecond);
BENCHMARK(ReferenceLogarithms)->Unit(benchmark::kMillisecond);
BENCHMARK(FormatAndSmooth)->Unit(benchmark::kMillisecond);
BENCHMARK_MAIN();
