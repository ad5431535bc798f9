#include <algorithm>
#include <complex>

#include "instrument/Instrument.h"
#include "sweep/FamilyDriver.h"
#include "sweep/Reduction.h"
#include "sweep/ScannerModule.h"

namespace {

constexpr TFamilyDriver::TStep Steps[] = {
    &StartUp::LoadFlashData,
    [](TScannerModule& module) { return module.Scanner.Services->AdcAdjustment(); },
    &StartUp::InitHardware,
    &StartUp::Rebuild,
};

class TDriverZM4800 : public TFamilyDriver {
public:
    using TFamilyDriver::TFamilyDriver;

    std::span<const TStep> StartUpSteps() const noexcept override { return Steps; }

    void AppendFrames(const TRange& range, std::vector<TCmdRequest>& frames) const override {
        AppendZM4800Frames(FModule, range, frames);
    }

    int PointOf(const TReply& answer) const noexcept override { return answer.Code() & 0x3FFF; }

    TReport TakePoint(TRange& range, int point, const TReply& answer) override {
        return {ProcessMeasuredAnswer(FModule, range, point, answer)};
    }

    bool ReceiversReadPower() const override { return FModule.Factory.ErrorTerms && !FModule.Factory.PowerCalFailed(); }

    double ReceiverFactorAt(double f) const override { return FModule.Factory.PowerCorrectionFactorAt(f); }

    std::shared_ptr<const TCalRange> FactoryTerms() const override { return FModule.Factory.ErrorTerms; }

    TPairTerms OffsetTerms(double f1, double f2) const override {
        const TCalRange* const factory = FModule.Factory.ErrorTerms.get();
        if (!factory) return {};
        TPairTerms terms = factory->InterpolatePortTerms(0, f1);
        terms.PathTerm1 = factory->InterpolatePathTerm1(1, 0, f2);
        return terms;
    }
};

}  // namespace

std::unique_ptr<TFamilyDriver> MakeDriverZM4800(TScannerModule& module) {
    return std::make_unique<TDriverZM4800>(module);
}
