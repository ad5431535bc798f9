#include <algorithm>
#include <cmath>

#include "instrument/PlanEach.h"
#include "instrument/SyntZM4800.h"

// The points of a sweep of the ZM4800 family.

namespace {

// How many steps a search goes away from the wanted frequency. A step is the accuracy of the intermediate frequency,
// less than 1 Hz. The ends of a list are worth more of them.
constexpr int Steps = 100;
constexpr int StepsAtEnd = 1000;
// Other settings that are tried for the same frequency when their synthesizers disturb each other.
constexpr int Variants = 7;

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
class TPointSearch {
public:
    TPointSearch(const TSyntZM4800& synth, const std::optional<TFrequencyOffset>& offset)
        : FSynth(synth),
          FOffset(offset),
          FSignal(synth.SignalChannel),
          FHeterodyne(synth.HeterodyneChannel),
          FStep(synth.Settings().IFAccuracy),
          FIntermediate(synth.GetIntermediateFrequency()) {}

    std::optional<TZM4800PointSetting> operator()(int pass, double f, bool isEnd) {
        const int steps = isEnd ? StepsAtEnd : Steps;
        // Source and receiver at the stimulus frequency.
        if (!FOffset) return Search(f, steps, [](double made) { return made; });
        // The source as port 1 wants it, the receiver for the frequency of the port that is measured.
        const auto port = static_cast<size_t>(pass);
        const bool follows = FOffset->Ports[0].Multiplier != 0;
        return Search(FOffset->AdjustedFrequency(0, f), steps, [&](double made) {
            return FOffset->AdjustedFrequency(port, follows ? FOffset->StimulusFrequency(0, made) : f);
        });
    }

private:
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

    const TSyntZM4800& FSynth;
    const std::optional<TFrequencyOffset>& FOffset;
    TSyntZM4800::TSynthChannel FSignal;
    TSyntZM4800::TSynthChannel FHeterodyne;
    double FStep;
    double FIntermediate;
};

}  // namespace

void TSyntZM4800::PlanSettings(TPointPlan& plan) const {
    if (SignalChannel.Calculator.Ready())
        PlanEach<TZM4800PointSetting>(plan, [&] { return TPointSearch(*this, plan.Request.Offset); });
}

TPointSettings TSyntZM4800::PlanPairs(std::span<const TPortFrequencies> points) const {
    TSynthChannel signalChannel = SignalChannel, heterodyneChannel = HeterodyneChannel;
    std::vector<TZM4800PointSetting> settings(points.size());
    for (size_t i = 0; i < points.size(); ++i) {
        const double f = points[i].Source;
        const auto signal = [&](double tolerance) {
            signalChannel.Tolerance = std::min(tolerance, f * 0.5);
            return PlanSignalPoint(signalChannel, f, 0);
        };
        const auto heterodyne =
            PlanHeterodynePoint(heterodyneChannel, points[i].Receiver + GetIntermediateFrequency(), 0);
        double tolerance = std::max(FSettings.IFAccuracy, 1e-9);
        auto found = signal(tolerance);
        if (!heterodyne || (!found && !signal(f))) continue;
        while (!found) found = signal(tolerance *= 1.1);
        settings[i] = {*found, *heterodyne};
    }
    return settings;
}
