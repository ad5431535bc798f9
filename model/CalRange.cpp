#include "model/CalRange.h"

#include <cmath>

#include "foundation/ComplexMaths.h"
#include "model/Intervals.h"
#include "model/Range.h"

QString CalMethodLabel(TCalMethod method) {
    switch (method) {
        case TCalMethod::ThruResponse:
            return QStringLiteral("RT");
        case TCalMethod::OpenResponse:
            return QStringLiteral("RO");
        case TCalMethod::ShortResponse:
            return QStringLiteral("RS");
        case TCalMethod::FullOnePort:
            return QStringLiteral("F1");
        case TCalMethod::EnhancedResponse:
            return QStringLiteral("OP");
        case TCalMethod::None:
            break;
    }
    return {};
}

TCalRange::TCalRange(std::vector<double> frequencies) : FFrequency(std::move(frequencies)) {
    for (TPairColumns* columns : {&FPortTerm1, &FPortTerm2, &FPortTerm3, &FPathTerm1, &FPathTerm2})
        columns->Reset(Count());
}

TCalRange::TCalRange(const TRange& range) : TCalRange(range.Points().Frequency) {}

TCalRange TCalRangeFromFrequencies(std::span<const double> frequencies) {
    return TCalRange(std::vector<double>(frequencies.begin(), frequencies.end()));
}

int TCalRange::FindInterval(double f) const noexcept {
    return ::FindInterval(FFrequency, f);
}

namespace {

// A place between two points of a grid.
struct TPlace {
    int Index = 0;
    double T = 0;
};

TPlace PlaceIn(const std::vector<double>& grid, int interval, double f) noexcept {
    const auto i = static_cast<size_t>(interval);
    const double width = grid[i + 1] - grid[i];
    return {interval, std::abs(width) <= 1e-12 ? 0 : (f - grid[i]) / width};
}

TComplex Interpolate(const TPairColumns& columns, int r, int s, TPlace place) noexcept {
    if (!columns.Has(r, s) || place.T == 0) return columns.At(r, s, place.Index);
    return InterpolateComplexPolar(columns.At(r, s, place.Index), columns.At(r, s, place.Index + 1), place.T);
}

}  // namespace

TPairTerms TCalRange::InterpolateTerms(int r, int s, double f) const noexcept {
    TPairTerms terms = InterpolatePortTerms(s, f);
    if (Count() < 2 || GetCalType(r, s) == TCalMethod::None) return terms;
    const TPlace place = PlaceIn(FFrequency, FindInterval(f), f);
    terms.PathTerm1 = Interpolate(FPathTerm1, r, s, place);
    terms.PathTerm2 = Interpolate(FPathTerm2, r, s, place);
    return terms;
}

TPairTerms TCalRange::InterpolatePortTerms(int s, double f) const noexcept {
    TPairTerms terms;
    if (Count() < 2 || GetCalType(s, s) == TCalMethod::None) return terms;
    const TPlace place = PlaceIn(FFrequency, FindInterval(f), f);
    terms.PortTerm1 = Interpolate(FPortTerm1, s, s, place);
    terms.PortTerm2 = Interpolate(FPortTerm2, s, s, place);
    terms.PortTerm3 = Interpolate(FPortTerm3, s, s, place);
    return terms;
}

TComplex TCalRange::InterpolatePathTerm1(int r, int s, double f) const noexcept {
    if (Count() < 2 || GetCalType(r, s) == TCalMethod::None) return 1;
    return Interpolate(FPathTerm1, r, s, PlaceIn(FFrequency, FindInterval(f), f));
}

void TCalRange::TakePair(const TCalRange& source, int r, int s) {
    SetCalType(r, s, source.GetCalType(r, s));
    if (source.Count() < 2 || GetCalType(r, s) == TCalMethod::None) return;
    std::vector<TPlace> places;
    places.reserve(FFrequency.size());
    int interval = 0;
    for (const double f : FFrequency) {
        interval = WalkToInterval(source.FFrequency, interval, f);
        places.push_back(PlaceIn(source.FFrequency, interval, f));
    }
    const auto take = [&](TPairColumns& own, const TPairColumns& other) {
        if (!other.Has(r, s)) return own.Drop(r, s);
        const std::span<TComplex> column = own.Column(r, s);
        for (size_t i = 0; i < column.size(); ++i) column[i] = Interpolate(other, r, s, places[i]);
    };
    if (r == s) {
        take(FPortTerm1, source.FPortTerm1);
        take(FPortTerm2, source.FPortTerm2);
        take(FPortTerm3, source.FPortTerm3);
    } else {
        take(FPathTerm1, source.FPathTerm1);
        take(FPathTerm2, source.FPathTerm2);
    }
}
