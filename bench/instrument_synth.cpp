#include <benchmark/benchmark.h>

#include <algorithm>
#include <vector>

#include "instrument/Instrument.h"

// What people wait for: the tables of the ZM4800 family at the start, and the points of a sweep after each change of a
// stimulus.

namespace {

constexpr int Points = 16001;

void BuildTables(TSynthesizerBase& base) {
    base.Multipliers.BuildMultiplierTable(3095, 4095, 0.78, 0.22);
    base.Addresses.BuildAddressIndex(base.Multipliers, 10e6);
}

std::vector<double> SortedFractions() {
    std::vector<double> all;
    for (int m = 3095; m <= 4095; ++m)
        for (int n = m * 22 / 100; n <= m * 78 / 100; ++n) all.push_back(static_cast<double>(n) / m);
    std::ranges::sort(all);
    all.erase(std::unique(all.begin(), all.end()), all.end());
    return all;
}

void Tables(benchmark::State& state) {
    for (auto _ : state) {
        TSynthesizerBase base;
        BuildTables(base);
        benchmark::DoNotOptimize(base);
    }
}
BENCHMARK(Tables)->Unit(benchmark::kMillisecond);

// Reference: the same fractions collected and sorted by the standard library, without an index.
void TablesReferenceSort(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(SortedFractions());
}
BENCHMARK(TablesReferenceSort)->Unit(benchmark::kMillisecond);

// Signal and heterodyne of each point over the whole band.
void PlanSweep(benchmark::State& state) {
    TInstrument instrument(static_cast<int>(state.range(0)));
    BuildTables(instrument.SynthesizerBase);
    TSyntZM4800& synth = instrument.SyntZM4800;
    synth.SetSettings(synth.Settings());
    const double from = instrument.DeviceMinFrequency();
    const double step = (instrument.DeviceMaxFrequency() - from) / (Points - 1);
    for (auto _ : state) {
        int planned = 0;
        for (int i = 0; i < Points; ++i) {
            const auto signal = synth.PlanSignalPoint(from + i * step);
            if (!signal) continue;
            const double heterodyne =
                synth.SettingFrequency(*signal) + instrument.Planner().Limits().IntermediateFrequency;
            planned += synth.PlanHeterodynePoint(heterodyne).has_value();
        }
        if (planned != Points) state.SkipWithError("points are missing");
    }
}
BENCHMARK(PlanSweep)->Arg(0)->Arg(8)->Unit(benchmark::kMillisecond);

// Reference: the least that any planner does, a bisection in the fractions for each of the four synthesizers.
void PlanSweepReferenceBisection(benchmark::State& state) {
    const std::vector<double> fractions = SortedFractions();
    for (auto _ : state) {
        for (int i = 0; i < 4 * Points; ++i) {
            const double wanted = 0.22 + 0.56 * (i * 7919 % (4 * Points)) / (4 * Points);
            benchmark::DoNotOptimize(std::ranges::lower_bound(fractions, wanted));
        }
    }
}
BENCHMARK(PlanSweepReferenceBisection)->Unit(benchmark::kMillisecond);

// The whole list of the families that need no tables, as a channel asks for it.
constexpr int MostPoints = 200001;

std::vector<double> WholeRange(const TInstrument& instrument) {
    const double from = instrument.DeviceMinFrequency(), to = instrument.DeviceMaxFrequency();
    std::vector<double> list;
    for (int i = 0; i < MostPoints; ++i) list.push_back(from + i * (to - from) / (MostPoints - 1));
    return list;
}

void PlanList(benchmark::State& state) {
    TInstrument instrument(static_cast<int>(state.range(0)));
    const std::vector<double> list = WholeRange(instrument);
    for (auto _ : state)
        if (!instrument.Planner().Plan({.Frequency = list})->Missing.empty()) state.SkipWithError("points are missing");
}
BENCHMARK(PlanList)->Arg(3)->Arg(4)->Arg(7)->Arg(9)->Unit(benchmark::kMillisecond)->UseRealTime();

// Reference: the least that any planner does, whole part and fraction of the divider for both synthesizers.
void PlanListReferenceDivision(benchmark::State& state) {
    const std::vector<double> list = WholeRange(TInstrument(3));
    for (auto _ : state) {
        for (const double f : list) {
            for (const double output : {f, f + 0.3125}) {
                const double ratio = output * 12 / 320;
                const int whole = static_cast<int>(ratio);
                benchmark::DoNotOptimize(static_cast<int>((ratio - whole) * (1 << 25)));
            }
        }
    }
}
BENCHMARK(PlanListReferenceDivision)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
