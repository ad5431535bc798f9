#include "model/Range.h"

// User calibration, factory terms and power correction, all on the points of the list.

const std::array<std::unique_ptr<TCalRange>, 2>& TRange::CalRanges() const {
    Update();
    return FCalRanges;
}

void TRange::BuildCalRange(const TCalRange* source) {
    Update();
    FCalRanges[0].reset();
    if (!source) return;
    auto terms = std::make_unique<TCalRange>(*this);
    for (const auto [r, s] : Facts().MeasuredPairs) terms->TakePair(*source, r, s);
    FCalRanges[0] = std::move(terms);
}

void TRange::SetFactoryTerms(std::unique_ptr<TCalRange> terms) {
    Update();
    FCalRanges[1] = std::move(terms);
}

const TPowerAdjust* TRange::PowerAdjust() const {
    Update();
    return FPowerAdjust.get();
}

void TRange::BuildPowerAdjust(const TPowerAdjust& source) {
    Update();
    if (!FPowerAdjust && !source.Valid()) return;
    ++FFrameRevision;
    FPowerAdjust.reset();
    if (!source.Valid()) return;
    FPowerAdjust = std::make_unique<TPowerAdjust>(TPowerAdjustOnRange(*this));
    for (int i = 0; i < FPowerAdjust->Count(); ++i)
        FPowerAdjust->SetPointValue(i, source.Interpolate(FPowerAdjust->GetPointFrequency(i)));
}

double TRange::PointOutputPower(int i, bool userPowerCorrectionDisabled) const {
    const double power = Points().Power[static_cast<size_t>(i)];
    return FPowerAdjust && !userPowerCorrectionDisabled ? power - FPowerAdjust->GetPointValue(i) : power;
}
