#include "traces/Smoothing.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "foundation/TextConversions.h"
#include "traces/TraceMath.h"
#include "traces/WorkCache.h"

namespace {

// e^(j pi r / (reach + 1)) for two blocks of points.
struct TTurns {
    using TKey = int;
    explicit TTurns(int reach) : Key(reach) {
        Values.reserve(static_cast<size_t>(reach) * 4 + 2);
        for (int r = 0; r < 4 * reach + 2; ++r) Values.push_back(std::polar(1.0, std::numbers::pi * r / (reach + 1)));
    }
    const int Key;
    TComplexVector Values;
    size_t Bytes() const noexcept { return Values.size() * sizeof(TComplex); }
};

// The weighted sums around the points first..last. The weight (1 + cos(pi m / (reach + 1))) / 2 of distance m parts
// into turns of the point and of the middle, so plain sums over the window do. Each window is the end of one block of
// points and the beginning of the next: nothing is subtracted, and no digits are lost.
template <class TValue>
void WindowSums(int reach, int count, const TValue& value, int first, int last, std::vector<double>& sums) {
    struct TSum {
        double Plain = 0;
        double Re = 0;
        double Im = 0;

        void Add(double x, const TComplex& turn) noexcept {
            Plain += x;
            Re += x * turn.real();
            Im += x * turn.imag();
        }
    };
    static TWorkCache<TTurns> cache;
    static std::vector<TSum> ends;  // sums from a point to the end of its block
    const TComplexVector& turns = cache.Get(reach).Values;
    const int block = 2 * reach + 1;
    const auto add = [&](TSum& sum, int start, int r) {
        const int i = start + r;
        if (i >= 0 && i < count) sum.Add(value(i), turns[static_cast<size_t>(r)]);
    };

    sums.clear();
    ends.resize(static_cast<size_t>(block));
    // Windows are told by their first point, which may lie before the trace.
    const int lastWindow = last - reach;
    int window = first - reach;
    while (window <= lastWindow) {
        const int start = (window >= 0 ? window / block : (window + 1) / block - 1) * block;
        const int from = window - start;
        const int to = std::min(lastWindow - start, block - 1);
        TSum sum;
        for (int r = block - 1; r >= from; --r) {
            add(sum, start, r);
            ends[static_cast<size_t>(r)] = sum;
        }
        sum = {};
        for (int r = block; r < block + from; ++r) add(sum, start, r);
        for (int r = from; r <= to; ++r) {
            if (r > from) add(sum, start, r + block - 1);
            const TSum& end = ends[static_cast<size_t>(r)];
            const TComplex& middle = turns[static_cast<size_t>(r + reach)];
            sums.push_back(
                (end.Plain + sum.Plain + (end.Re + sum.Re) * middle.real() + (end.Im + sum.Im) * middle.imag()) / 2);
        }
        window = start + to + 1;
    }
}

// The sums of the weights. Where all values count they are known, but at the ends of the trace.
template <class TCounts>
void WindowWeights(int reach, int count, const TCounts& counts, int first, int last, std::vector<double>& weights) {
    bool all = true;
    for (int i = std::max(first - reach, 0); i <= std::min(last + reach, count - 1); ++i) all = all && counts(i);
    if (!all) {
        WindowSums(
            reach, count, [&](int i) { return counts(i) ? 1.0 : 0.0; }, first, last, weights);
        return;
    }
    static std::vector<double> end;
    const auto one = [](int) { return 1.0; };
    weights.assign(static_cast<size_t>(last - first) + 1, reach + 1.0);
    const auto correct = [&](int from, int to) {
        if (from > to) return;
        WindowSums(reach, count, one, from, to, end);
        std::ranges::copy(end, weights.begin() + (from - first));
    };
    correct(first, std::min(last, reach - 1));
    correct(std::max(first, count - reach), last);
}

// `re` and `im` give the numbers of a point, `counts` whether it has any.
template <class TCounts, class TRe, class TIm>
void Smooth(int reach, int count, const TCounts& counts, const TRe& re, const TIm& im, bool both,
            std::span<const TComplex> in, std::span<TComplex> out, int first, int last) {
    static std::vector<double> weights, real, imaginary;
    const auto counted = [&](const auto& number) { return [&](int i) { return counts(i) ? number(i) : 0.0; }; };
    WindowWeights(reach, count, counts, first, last, weights);
    WindowSums(reach, count, counted(re), first, last, real);
    if (both) WindowSums(reach, count, counted(im), first, last, imaginary);
    for (int i = first; i <= last; ++i) {
        const size_t at = static_cast<size_t>(i - first);
        const double weight = weights[at];
        out[static_cast<size_t>(i)] = weight > 1e-12 ? TComplex(real[at] / weight, both ? imaginary[at] / weight : 0)
                                                     : in[static_cast<size_t>(i)];
    }
}

}  // namespace

int SmoothingReach(int count, double aperturePercent) noexcept {
    return ToInt(std::floor(count * aperturePercent * 0.005 + 0.5));
}

void SmoothPairs(TTraceFormat format, int reach, std::span<const TComplex> in, std::span<TComplex> out, int first,
                 int last) {
    const int count = static_cast<int>(in.size());
    const auto pair = [&](int i) -> const TComplex& { return in[static_cast<size_t>(i)]; };
    const auto im = [&](int i) { return pair(i).imag(); };
    if (format != TTraceFormat::PHAS) {
        Smooth(
            reach, count, [&](int i) { return std::isfinite(pair(i).real()) && std::isfinite(pair(i).imag()); },
            [&](int i) { return pair(i).real(); }, im, IsPairFormat(format), in, out, first, last);
        return;
    }
    // A phase is smoothed without its jumps.
    static std::vector<double> expanded;
    const int from = std::max(first - reach, 0), to = std::min(last + reach, count - 1);
    expanded.resize(static_cast<size_t>(to - from) + 1);
    double before = 0;
    for (int i = from; i <= to; ++i) {
        const double phase = pair(i).real();
        const double next = before + WrapPhase(phase - before);
        expanded[static_cast<size_t>(i - from)] = next;
        if (std::isfinite(next)) before = next;
    }
    const auto phase = [&](int i) { return expanded[static_cast<size_t>(i - from)]; };
    Smooth(
        reach, count, [&](int i) { return std::isfinite(phase(i)); }, phase, im, false, in, out, first, last);
    for (int i = first; i <= last; ++i) {
        TComplex& smoothed = out[static_cast<size_t>(i)];
        smoothed = WrapPhase(smoothed.real());
    }
}

void SmoothValues(int reach, std::span<const TComplex> in, std::span<TComplex> out) {
    const auto value = [&](int i) -> const TComplex& { return in[static_cast<size_t>(i)]; };
    Smooth(
        reach, static_cast<int>(in.size()), [&](int i) { return !IsNearZero(value(i)); },
        [&](int i) { return value(i).real(); }, [&](int i) { return value(i).imag(); }, true, in, out, 0,
        static_cast<int>(in.size()) - 1);
}
