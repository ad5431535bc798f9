#include <benchmark/benchmark.h>

#include <fstream>
#include <memory>
#include <string>
#include <vector>

#include "instrument/Instrument.h"
#include "model/Range.h"
#include "sweep/Reduction.h"
#include "sweep/ScannerModule.h"

// What stands between a change of settings and the next sweep: the frames of nine channels with 200,001 points each.

namespace {

constexpr int Channels = 9;
constexpr int Points = 200001;

double ResidentMegabytes() {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("VmRSS:")) return std::stod(line.substr(6)) / 1024;
    return 0;
}

struct TChannels {
    // The point count of the largest models with the planner and the frames of the ZM4800 family.
    TChannels() {
        Instrument.Device.SetModelIndex(0);
        Instrument.SynthesizerBase.Multipliers.BuildMultiplierTable(3095, 4095, 0.78, 0.22);
        Instrument.SyntZM4800.ApplySettings(TZM4800Settings::ForModel(0));
        const double before = ResidentMegabytes();
        for (int i = 0; i < Channels; ++i) {
            Ranges.emplace_back(New<TRange>(&Module.Scanner, Kits));
            Ranges.back()->SetPoints(Points);
            Ranges.back()->SetActive(true);
        }
        Module.Scanner.RebuildScanList();
        Module.Scanner.EnsureScanList();
        // Measured and calibrated, as in use.
        const auto calibration = [] {
            TCalRange terms = TCalRangeFromFrequencies(std::vector<double>{0.1, 2000});
            for (int i = 0; i < 2; ++i) {
                terms.SetPortTerm1(0, i, 0.9);
                terms.SetPortTerm2(0, i, 0.1);
                terms.SetPortTerm3(0, i, 0.1);
                terms.SetPathTerm1(1, 0, i, 0.8);
            }
            terms.SetCalType(0, 0, TCalMethod::FullOnePort);
            terms.SetCalType(1, 0, TCalMethod::EnhancedResponse);
            return std::make_shared<const TCalRange>(terms);
        }();
        for (const auto& range : Ranges) {
            range->BuildCalRange(calibration);
            for (int i = 0; i < range->PointCount(); ++i) ProcessMeasuredBlock(Module, *range, 0, i, 1, 0.5, 0.5);
        }
        Megabytes = ResidentMegabytes() - before;
    }

    TInstrument Instrument{3};
    TCalKitsModule Kits{Instrument};
    TScannerModule Module{Kits};
    std::vector<std::unique_ptr<TRange>> Ranges;
    double Megabytes = 0;
};

TChannels& Nine() {
    static TChannels channels;
    return channels;
}

void FramesAfterTenSetters(benchmark::State& state) {
    TChannels& channels = Nine();
    TScanner& scanner = channels.Module.Scanner;
    double power = 0;
    for (auto _ : state) {
        for (int i = 0; i < 10; ++i) {
            power = power == 0 ? -10 : 0;
            for (const auto& range : channels.Ranges) range->SetOutputPower(power - i);
            scanner.RebuildScanList();
        }
        scanner.EnsureScanList();
    }
    size_t frames = 0;
    for (const TScanItem& item : scanner.ScanItems()) frames += item.Commands.size();
    if (frames < static_cast<size_t>(Channels) * Points) state.SkipWithError("frames are missing");
    state.counters["frames"] = static_cast<double>(frames);
    state.counters["memory_MB"] = channels.Megabytes;
}
BENCHMARK(FramesAfterTenSetters)->Unit(benchmark::kMillisecond);

// Reference: as many frames copied.
void CopiedFrames(benchmark::State& state) {
    std::vector<TCmdRequest> frames(static_cast<size_t>(Channels) * Points);
    std::vector<TCmdRequest> copy;
    for (auto _ : state) {
        copy = frames;
        benchmark::ClobberMemory();
    }
}
BENCHMARK(CopiedFrames)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
