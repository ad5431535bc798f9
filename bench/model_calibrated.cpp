#include <benchmark/benchmark.h>

#include <fstream>
#include <memory>
#include <string>
#include <vector>

#include "instrument/Instrument.h"
#include "model/Range.h"

// Nine channels with as many points as there can be, measured, each with a calibration of its own: what they hold in
// memory, and what a change of settings costs until the corrected points can be measured again.

namespace {

constexpr int Channels = 9;
constexpr int Points = 200'001;

double ResidentMegabytes() {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("VmRSS:")) return std::stod(line.substr(6)) / 1024;
    return 0;
}

// A calibration of two ports on the points of a channel.
std::shared_ptr<const TCalRange> Calibrate(const TRange& range) {
    TCalRange terms(range);
    for (int i = 0; i < terms.Count(); ++i) {
        const TComplex turn = std::polar(1.0, 0.01 * i);
        terms.SetPortTerm1(0, i, 0.9 * turn);
        terms.SetPortTerm2(0, i, 0.05 * turn);
        terms.SetPortTerm3(0, i, 0.1 * turn);
        terms.SetPathTerm1(1, 0, i, 0.8 * turn);
        terms.SetPathTerm2(1, 0, i, 1e-4 * turn);
    }
    terms.SetCalType(0, 0, TCalMethod::FullOnePort);
    terms.SetCalType(1, 0, TCalMethod::EnhancedResponse);
    return std::make_shared<const TCalRange>(std::move(terms));
}

struct TChannels {
    TChannels() {
        const double before = ResidentMegabytes();
        for (auto& range : Ranges) {
            range.reset(New<TRange>(&Scanner, Kits));
            range->SetPoints(Points);
            range->BuildCalRange(Calibrate(*range));
        }
        Measure();
        Megabytes = ResidentMegabytes() - before;
    }

    void Measure() {
        for (const auto& range : Ranges) {
            TFPoints& points = range->MutablePoints();
            for (TPairColumns* const columns : {&points.Raw, &points.Corrected, &points.Result})
                for (const int r : {0, 1}) std::ranges::fill(columns->Column(r, 0), 0.5);
        }
    }

    void Build() {
        for (const auto& range : Ranges) benchmark::DoNotOptimize(range->UserTerms()->PortTerm1().At(0, 0, 0));
    }

    TInstrument Instrument{3};
    TCalKitsModule Kits{Instrument};
    TFContainer Scanner{false};
    std::array<std::unique_ptr<TRange>, Channels> Ranges;
    double Megabytes = 0;
};

template <class F>
void Change(benchmark::State& state, F change) {
    static TChannels channels;
    int step = 0;
    const auto next = [&] {
        ++step;
        for (const auto& range : channels.Ranges) change(*range, step);
        channels.Build();
    };
    next();  // the first time costs the memory
    for (auto _ : state) next();
    state.counters["memory_MB"] = channels.Megabytes;
}

void PointDelay(benchmark::State& state) {
    Change(state, [](TRange& range, int step) { range.SetPointDelay(1 + step % 7); });
}
// All terms are interpolated anew.
void StopFrequency(benchmark::State& state) {
    Change(state, [](TRange& range, int step) { range.SetStopFrequency(4000 + step % 7); });
}
BENCHMARK(PointDelay)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(StopFrequency)->Unit(benchmark::kMillisecond)->UseRealTime();

// Reference: the terms of all channels copied.
void CopiedTerms(benchmark::State& state) {
    std::vector<TComplex> terms(size_t{5} * Channels * Points, 0.5), copy;
    for (auto _ : state) {
        copy = terms;
        benchmark::ClobberMemory();
    }
}
BENCHMARK(CopiedTerms)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
