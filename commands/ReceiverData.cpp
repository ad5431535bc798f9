#include "commands/ReceiverData.h"

#include <algorithm>

#include "foundation/Keywords.h"
#include "foundation/RemoteErrors.h"
#include "instrument/Instrument.h"
#include "model/Range.h"

using namespace Qt::StringLiterals;

namespace {

enum class TQuantity { S11, S21, A, B, R, Power };

constexpr TKeyword<TQuantity> QuantityNames[] = {{"S11"_L1, TQuantity::S11}, {"S21"_L1, TQuantity::S21},
                                                 {"A"_L1, TQuantity::A},     {"B"_L1, TQuantity::B},
                                                 {"R"_L1, TQuantity::R},     {"POW"_L1, TQuantity::Power}};

TComplex ValueAt(const TRange& range, const TFPoints& points, TQuantity quantity, bool corrected, int i) {
    const TComplex reference = points.Aux[0][static_cast<size_t>(i)];
    switch (quantity) {
        case TQuantity::S11:
            return corrected ? points.Result.At(0, 0, i) : Divide(points.Raw.At(0, 0, i), reference);
        case TQuantity::S21:
            return corrected ? points.Result.At(1, 0, i) : Divide(points.Raw.At(1, 0, i), reference);
        case TQuantity::A:
            return points.Raw.At(0, 0, i);
        case TQuantity::B:
            return points.Raw.At(1, 0, i);
        case TQuantity::R:
            return reference;
        case TQuantity::Power:
            break;
    }
    return range.GetPointLevel(0, i);
}

}  // namespace

std::vector<double> ReceiverData(const TRange& range, const QString& quantity, bool corrected) {
    const TQuantity kind = ParseKeyword(QuantityNames, quantity, RemoteErrors::ReceiverDataType);
    const auto& pairs = range.Instrument().Device.Facts().MeasuredPairs;
    const bool transmission = kind == TQuantity::S21 || kind == TQuantity::B;
    if (transmission && std::ranges::find(pairs, TPortPair{.Receiver = 1, .Source = 0}) == pairs.end())
        throw TAbortError(RemoteErrors::ReceiverDataType);
    const TFPoints& points = range.Points();
    TComplexVector values(points.Frequency.size());
    for (int i = 0; i < points.Count(); ++i)
        values[static_cast<size_t>(i)] = ValueAt(range, points, kind, corrected, i);
    const std::span numbers = PartsOf(values);
    return {numbers.begin(), numbers.end()};
}
