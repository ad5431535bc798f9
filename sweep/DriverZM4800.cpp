#include "instrument/Instrument.h"
#include "sweep/FamilyDriver.h"
#include "sweep/Reduction.h"
#include "sweep/ScannerModule.h"

namespace {

QCoro::Task<> SendReference(TScannerModule& module) {
    module.Scanner.SendReferenceSource();
    co_return;
}

constexpr TFamilyDriver::TStep Steps[] = {
    &SendReference,
    &StartUp::LoadFlashData,
    [](TScannerModule& module) { return module.Scanner.Services->AdcAdjustment(); },
    &StartUp::InitHardware,
    &StartUp::Rebuild,
};

class TDriverZM4800 : public TFamilyDriver {
public:
    using TFamilyDriver::TFamilyDriver;

    std::span<const TStep> StartUpSteps() const noexcept override { return Steps; }

    void AppendFrames(TRange& range, TSweepPart part, std::vector<TCmdRequest>& frames) const override {
        AppendZM4800Frames(FModule, range, part, frames);
    }

    int PointOf(const TReply& answer) const noexcept override { return answer.Code() & 0x3FFF; }

    TReport TakePoint(TRange& range, int point, const TReply& answer) override {
        return {ProcessTwoPortAnswer(FModule, range, point, answer)};
    }

    bool PowerCalFailed() const override { return FModule.Factory.PowerCalFailed(); }

    bool ReceiversReadPower() const override { return FModule.Factory.ErrorTerms && !PowerCalFailed(); }

    double ReceiverFactorAt(double f) const override { return FModule.Factory.PowerCorrectionFactorAt(f); }

    std::shared_ptr<const TCalRange> FactoryTerms() const override { return FModule.Factory.ErrorTerms; }
};

}  // namespace

std::unique_ptr<TFamilyDriver> MakeDriverZM4800(TScannerModule& module) {
    return std::make_unique<TDriverZM4800>(module);
}
