#include <algorithm>
#include <atomic>
#include <cmath>

#include "foundation/Threads.h"
#include "instrument/Instrument.h"
#include "model/Range.h"

// Synthesizer settings for the points of the ZM4800 family.

namespace {

// How many steps a search goes away from the wanted frequency. A step is the accuracy of the intermediate frequency,
// less than 1 Hz. The ends of a list are worth more of them.
constexpr int Steps = 100;
constexpr int StepsAtEnd = 1000;
// Other settings that are tried for the same frequency when their synthesizers disturb each other.
constexpr int Variants = 7;

// Fewer points are planned before another thread has started.
constexpr size_t PointsWorthAThread = 200;
constexpr size_t PointsAtOnce = 32;

// Whether mixing products of the four synthesizers fall into the receiver. `low` and `high` belong to the signal,
// `low2` and `high2` to the heterodyne.
bool HasSpur(const TZM4800Settings& s, double low, double high, double low2, double high2) noexcept {
    if (s.Spur4Off) return false;
    for (int i = 1; i <= s.Spur4NN; ++i) {
        for (int j = 1; j <= s.Spur4MM; ++j) {
            if (i == j && i != 1) continue;
            const double first = std::abs(i * high - j * low);
            if (first > s.Spur4B) continue;
            for (int k = 1; k <= s.Spur4N; ++k) {
                for (int l = 1; l <= s.Spur4M; ++l) {
                    if (k == l && (k != 1 || (i == 1 && j == 1))) continue;
                    const double apart = std::abs(std::abs(k * high2 - l * low2) - first);
                    for (int m = 1; m <= s.Spur4MN1; ++m)
                        for (int b = 1; b <= s.Spur4MN2; ++b)
                            if (std::abs(apart / m - b * 5.0 - 0.037) < s.Spur4Limit) return true;
                }
            }
        }
    }
    return false;
}

// Plans one point after the other. It has calculators of its own, so that each thread can have one.
class TPointPlanner {
public:
    explicit TPointPlanner(const TRange& range)
        : FRange(range),
          FSynth(range.Instrument().SyntZM4800),
          FSignal(FSynth.SignalChannel),
          FHeterodyne(FSynth.HeterodyneChannel),
          FStep(range.Instrument().DeviceIFAccuracy()),
          FIntermediate(range.Instrument().DeviceIntermediateFrequency()) {}

    // Source and receiver at the stimulus frequency.
    std::optional<TZM4800PointSetting> Plan(double f, int steps) {
        return Search(f, steps, [](double made) { return made; });
    }

    // With a frequency offset: the source as port 1 wants it, the receiver for the frequency of `port`.
    std::optional<TZM4800PointSetting> PlanPort(int port, double f, int steps) {
        const bool follows = FRange.Settings().FOMMultiplier[0] != 0;
        return Search(AtPort(0, f), steps,
                      [&](double made) { return AtPort(port, follows ? FRange.StimulusFrequency(0, made) : f); });
    }

private:
    double AtPort(int port, double f) const {
        return FRange.PortFrequency(port, f) + FRange.PortFrequencyAdjustment(port);
    }

    template <class F>
    std::optional<TZM4800PointSetting> Search(double target, int steps, F received) {
        for (int step = 0; step < steps; ++step) {
            const double away = step * FStep;
            FSignal.Tolerance = away + FStep;
            if (const auto setting = Try(target + away, received)) return setting;
            if (step > 0) {
                if (const auto setting = Try(target - away, received)) return setting;
            } else if (!Reaches(target, steps)) {
                return std::nullopt;
            }
        }
        return std::nullopt;
    }

    template <class F>
    std::optional<TZM4800PointSetting> Try(double f, F received) {
        for (int variant = 0; variant < Variants; ++variant) {
            const auto signal = FSynth.PlanSignalPoint(FSignal, f, variant);
            if (!signal) return std::nullopt;
            const double wanted = received(FSynth.SettingFrequency(*signal)) + FIntermediate;
            for (int other = 0; other < Variants; ++other) {
                const auto heterodyne = FSynth.PlanHeterodynePoint(FHeterodyne, wanted, other);
                if (!heterodyne) return std::nullopt;
                if (!HasSpur(FSynth.Settings(), FSynth.LowSynthFrequency(*signal), FSynth.HighSynthFrequency(*signal),
                             FSynth.LowSynthFrequency(*heterodyne), FSynth.HighSynthFrequency(*heterodyne)))
                    return TZM4800PointSetting{*signal, *heterodyne};
            }
        }
        return std::nullopt;
    }

    // Whether the signal can be made at all within the steps. A vain search looks at the whole table of fractions: a
    // hundred of them for each point would hold up the program for hours.
    bool Reaches(double f, int steps) {
        FSignal.Tolerance = 2 * steps * FStep;
        return FSynth.PlanSignalPoint(FSignal, f, 0).has_value();
    }

    const TRange& FRange;
    const TSyntZM4800& FSynth;
    TSyntZM4800::TSynthChannel FSignal;
    TSyntZM4800::TSynthChannel FHeterodyne;
    double FStep;
    double FIntermediate;
};

// Calls work(planner, first, last) for pieces of `count` points, on several threads when that pays.
template <class F>
void PlanInPieces(const TRange& range, size_t count, F work) {
    std::atomic<size_t> next = 0;
    const auto run = [&] {
        TPointPlanner planner(range);
        for (size_t first; (first = next.fetch_add(PointsAtOnce)) < count;)
            work(planner, first, std::min(first + PointsAtOnce, count));
    };
    RunOnThreads(count / PointsWorthAThread + 1, run);
}

}  // namespace

// Fills frequencies and settings of the list, without the points that cannot be planned; the ends exist in any case,
// the last one unless `endMayFail`. False when not even the ends can be planned: then nothing is filled.
bool TRange::PlanZM4800List(const std::vector<double>& wanted, bool endMayFail) {
    if (!Instrument().SyntZM4800.SignalChannel.Calculator.Ready()) return false;
    const bool offset = FSettings.FOMState;
    const bool oneFrequency = FSettings.SweepMode == TSweepMode::VVM || FSettings.SweepMode == TSweepMode::POW;
    const int ports = offset && !oneFrequency ? 2 : 1;
    std::array<std::vector<TZM4800PointSetting>, 2> settings;
    for (int port = 0; port < ports; ++port) settings[static_cast<size_t>(port)].resize(wanted.size());
    std::vector<uint8_t> planned(wanted.size(), 0);

    const auto plan = [&](TPointPlanner& planner, size_t i, int steps) {
        for (int port = 0; port < ports; ++port) {
            const auto setting = ports == 2 ? planner.PlanPort(port, wanted[i], steps) : planner.Plan(wanted[i], steps);
            if (!setting) return;
            settings[static_cast<size_t>(port)][i] = *setting;
        }
        planned[i] = 1;
    };

    const size_t last = wanted.size() - 1;
    TPointPlanner planner(*this);
    plan(planner, 0, StepsAtEnd);
    if (last > 0) plan(planner, last, endMayFail ? Steps : StepsAtEnd);
    if (!planned.front() && !planned.back()) return false;
    PlanInPieces(*this, last, [&](TPointPlanner& own, size_t from, size_t to) {
        for (size_t i = std::max<size_t>(from, 1); i < to; ++i) {
            if (wanted[i] != wanted[0] || !planned[0]) {
                plan(own, i, Steps);
                continue;
            }
            for (auto& column : settings)
                if (!column.empty()) column[i] = column[0];
            planned[i] = 1;
        }
    });
    planned.front() = 1;
    if (!endMayFail) planned.back() = 1;

    FPoints.Frequency.clear();
    for (size_t i = 0; i <= last; ++i) {
        if (!planned[i]) {
            FMarkedPoints.push_back(static_cast<int>(i));
            continue;
        }
        for (auto& column : settings)
            if (!column.empty()) column[FPoints.Frequency.size()] = column[i];
        FPoints.Frequency.push_back(wanted[i]);
    }
    for (auto& column : settings)
        if (!column.empty()) column.resize(FPoints.Frequency.size());

    if (!offset)
        FPoints.Setting = std::move(settings[0]);
    else if (oneFrequency)
        FPoints.PortSetting = {settings[0], settings[0]};
    else
        FPoints.PortSetting = {std::move(settings[0]), std::move(settings[1])};
    return true;
}

// Settings for the adjustment of the frequency offset. Here only the frequency counts, no spurs.
TPointSettings TRange::PlanZM4800Offsets(double center, const std::vector<double>& offsets) const {
    const TSyntZM4800& synth = Instrument().SyntZM4800;
    TSyntZM4800::TSynthChannel signalChannel = synth.SignalChannel, heterodyneChannel = synth.HeterodyneChannel;
    const auto atPort = [&](int port, double offset) {
        return PortFrequency(port, center) + PortFrequencyAdjustment(port) +
               (FSettings.FOMAdjPort == port ? offset : 0);
    };
    std::vector<TZM4800PointSetting> settings(offsets.size());
    for (size_t i = 0; i < offsets.size(); ++i) {
        const double f = atPort(0, offsets[i]);
        const auto signal = [&](double tolerance) {
            signalChannel.Tolerance = std::min(tolerance, f * 0.5);
            return synth.PlanSignalPoint(signalChannel, f, 0);
        };
        const auto heterodyne = synth.PlanHeterodynePoint(
            heterodyneChannel, atPort(1, offsets[i]) + Instrument().DeviceIntermediateFrequency(), 0);
        double tolerance = std::max(Instrument().DeviceIFAccuracy(), 1e-9);
        auto found = signal(tolerance);
        // A point that nothing can reach keeps its frequency and gets no setting.
        if (!heterodyne || (!found && !signal(f))) continue;
        while (!found) found = signal(tolerance *= 1.1);
        settings[i] = {*found, *heterodyne};
    }
    return settings;
}
