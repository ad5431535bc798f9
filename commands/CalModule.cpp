#include "commands/CalModule.h"

#include <algorithm>

#include "commands/Select.h"
#include "foundation/RemoteErrors.h"
#include "procedures/ECal.h"

namespace {

int ModulePort(const TECal& module, uint32_t port) {
    if (port < 1 || port > static_cast<uint32_t>(module.ModulePortCount())) throw TAbortError(RemoteErrors::Parameter);
    return static_cast<int>(port) - 1;
}

}  // namespace

TPortPair ModulePath(const TDevice& device, uint32_t receiver, uint32_t source) {
    const auto exists = [](uint32_t port, int count) { return port >= 1 && port <= static_cast<uint32_t>(count); };
    const TModelFacts& facts = device.Facts();
    if (!exists(receiver, facts.Ports) || !exists(source, facts.Sources))
        throw TAbortError(RemoteErrors::DataOutOfRange);
    return {static_cast<int>(receiver) - 1, static_cast<int>(source) - 1};
}

QCoro::Task<> OrientModule(TECal& module, TPortPair path) {
    const bool found = co_await module.PerformAutoOrientation(path.Receiver, path.Source);
    if (found) module.SetAutoOrientation(false);
}

QCoro::Task<> SwitchModulePort(TECal& module, uint32_t port, QString standard) {
    const bool done = co_await module.SetPortStateText(ModulePort(module, port), standard);
    RefuseUnless(done);
}

QCoro::Task<> SwitchModuleThru(TECal& module, const TDevice& device, uint32_t port1, uint32_t port2) {
    const TPortPair ports = ModulePath(device, port1, port2);
    const std::span measured = device.Facts().MeasuredPairs;
    if (port1 == port2 || std::ranges::find(measured, ports) == measured.end())
        throw TAbortError(RemoteErrors::DataOutOfRange);
    const bool done = co_await module.SetThruState(ports.Receiver, ports.Source);
    RefuseUnless(done);
}

QString ModulePortState(const TECal& module, uint32_t port) {
    return module.GetPortStateText(ModulePort(module, port));
}

QCoro::Task<double> ModuleTemperature(TECal& module) {
    const std::optional<double> temperature = co_await module.ReadTemperature();
    RefuseUnless(temperature.has_value());
    co_return *temperature;
}
