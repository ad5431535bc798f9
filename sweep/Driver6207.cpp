#include "instrument/Instrument.h"
#include "sweep/CommandFrames.h"
#include "sweep/FamilyDriver.h"
#include "sweep/Reduction.h"
#include "sweep/ScannerModule.h"

namespace {

QCoro::Task<> LoadFactoryData(TScannerModule& module) {
    return module.PowerModule.Load(module.Scanner.Memory);
}

QCoro::Task<> ApplyStoredTrim(TScannerModule& module) {
    const TCheckedBlock trim = co_await module.Scanner.Memory.ReadDeviceMemoryChecked(12, 2);
    if (trim.Good) module.Scanner.SendCommand(CommandFrame(FrameCode::StoredTrim, trim.Data[0]));
}

constexpr TFamilyDriver::TStep Steps[] = {
    &StartUp::SourceOff,         &LoadFactoryData, &ApplyStoredTrim, &StartUp::InitHardware,
    &StartUp::OverloadDetection, &StartUp::Rebuild};

class TDriver6207 : public TFamilyDriver {
public:
    using TFamilyDriver::TFamilyDriver;

    std::span<const TStep> StartUpSteps() const noexcept override { return Steps; }

    void AppendFrames(TRange& range, TSweepPart part, std::vector<TCmdRequest>& frames) const override {
        Append6207Frames(FModule, range, part, frames);
    }

    int PointOf(const TReply& answer) const noexcept override {
        return (answer.Code() & 0x3FFF) + answer.Arg() * PointCodeModulus;
    }

    TReport TakePoint(TRange& range, int point, const TReply& answer) override {
        return {ProcessTwoPortAnswer(FModule, range, point, answer)};
    }

    bool PowerCalFailed() const override { return FModule.PowerModule.PowerCalFailed(); }

    bool ReceiversReadPower() const override { return !FModule.PowerModule.ReceiverCalFailed(); }

    double ReceiverFactorAt(double f) const override { return FModule.PowerModule.GetReceiverCorrection(f); }

    std::shared_ptr<const TCalRange> FactoryTerms() const override { return FModule.PowerModule.ErrorTerms(); }
};

}  // namespace

std::unique_ptr<TFamilyDriver> MakeDriver6207(TScannerModule& module) {
    return std::make_unique<TDriver6207>(module);
}
