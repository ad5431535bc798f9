#include "instrument/Instrument.h"
#include "sweep/FamilyDriver.h"
#include "sweep/ScannerModule.h"

namespace {

QCoro::Task<> CalibrateVco(TScannerModule& module) {
    co_await module.Scanner.Services->VcoCalibration();
}

constexpr TFamilyDriver::TStep Steps[] = {
    &StartUp::LoadFlashData, &CalibrateVco,
    &StartUp::SourceOff,     &StartUp::InitHardware,
    &StartUp::SourceAsSet,   [](TScannerModule& module) { return module.Scanner.Services->QJStartupCalibration(); },
    &StartUp::Rebuild,
};

class TDriverQJ : public TFamilyDriver {
public:
    using TFamilyDriver::TFamilyDriver;

    std::span<const TStep> StartUpSteps() const noexcept override { return Steps; }

    bool ReceiversReadPower() const override { return FModule.Factory.ErrorTerms && !FModule.Factory.PowerCalFailed(); }
};

}  // namespace

std::unique_ptr<TFamilyDriver> MakeDriverQJ(TScannerModule& module) {
    return std::make_unique<TDriverQJ>(module);
}
