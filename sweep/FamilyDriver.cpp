#include "sweep/FamilyDriver.h"

#include "sweep/ScannerModule.h"

TFamilyDrivers MakeFamilyDrivers(TScannerModule& module) {
    return {std::make_unique<TFamilyDriver>(module), MakeDriverZM4800(module), MakeDriver6207(module),
            MakeDriverQJ(module)};
}

QCoro::Task<> StartUp::LoadFlashData(TScannerModule& module) {
    return module.Scanner.Services->LoadFlashData();
}

QCoro::Task<> StartUp::SourceOff(TScannerModule& module) {
    module.Scanner.SendReferenceSource();
    module.Scanner.SendRfOutput(false);
    co_return;
}

QCoro::Task<> StartUp::InitHardware(TScannerModule& module) {
    return module.Scanner.SendHardwareInit();
}

QCoro::Task<> StartUp::OverloadDetection(TScannerModule& module) {
    module.Scanner.SendOverloadDetect(module.Scanner.OverloadDetect());
    co_return;
}

QCoro::Task<> StartUp::Rebuild(TScannerModule& module) {
    module.Scanner.RebuildAll();
    module.Scanner.TriggerOutput.SendTriggerOutput();
    co_await module.Scanner.Encoder.SendEncoderSettings();
}
