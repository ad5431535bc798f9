#include "scpi/Gpib.h"

#include "commands/StatusTree.h"
#include "foundation/Settings.h"
#include "foundation/StartOptions.h"
#include "program/Program.h"
#include "scpi/Session.h"

namespace {

constexpr int DefaultPort = 5025;

const QString Section = QStringLiteral("GPIBSetup");
const QString EnabledKey = QStringLiteral("GPIBEnabled");
const QString AddressKey = QStringLiteral("GPIBAddress");
const QString PortKey = QStringLiteral("SocketPort");

uint16_t ValidPort(int port) {
    return static_cast<uint16_t>(port > 0 && port <= 0xFFFF ? port : DefaultPort);
}

}  // namespace

TGPIB::TGPIB(TProgram& program, TStatusTree& status) : FProgram(program), FStatus(status) {
    const auto forEachSession = [this](void (TDeviceFunctions::*work)()) {
        return [this, work] { ForEachSession([work](TDeviceFunctions& session) { (session.*work)(); }); };
    };
    FListeners += status.OnStatusBits.Listen([this](uint8_t bits, bool set) {
        ForEachSession([=](TDeviceFunctions& session) { session.SetStatusByteBits(bits, set); });
    });
    FListeners += status.OnSweepComplete.Listen(forEachSession(&TDeviceFunctions::CompletePendingOperation));
    FListeners += status.OnSweepStart.Listen(forEachSession(&TDeviceFunctions::InterruptPendingOperation));
    FListeners += status.OnStateChange.Listen(forEachSession(&TDeviceFunctions::OnScannerStateChange));
    FProgram.RemoteServer = this;
}

TGPIB::~TGPIB() {
    FProgram.RemoteServer = nullptr;
}

template <class F>
void TGPIB::ForEachSession(F work) {
    if (!FListener) return;
    for (const auto& session : FListener->Sessions()) work(*session);
}

void TGPIB::SetEnabled(bool on) {
    if (on == FEnabled) return;
    if (on) {
        FListener = std::make_unique<TDeviceFramework>(FProgram, FStatus);
        FEnabled = FListener->Start(FSocketPort);
    } else {
        FEnabled = false;
    }
    if (!FEnabled) FListener.reset();
    OnChange();
}

void TGPIB::SetSocketPort(uint16_t port) {
    if (port == FSocketPort || FEnabled) return;
    FSocketPort = port;
    OnChange();
}

void TGPIB::LoadSettings(const TSettings& settings) {
    const TStartOptions& options = StartOptions();
    if (options.EnableSocketRequested) {
        SetSocketPort(ValidPort(options.CommandLineSocketPort));
        // Without settings the switch that disables wins.
        SetEnabled(!(settings.IsNew() && options.DisableSocketRequested));
        return;
    }
    SetSocketPort(ValidPort(settings.ReadInteger(Section, PortKey, DefaultPort)));
    FGpibAddress = static_cast<uint16_t>(settings.ReadInteger(Section, AddressKey, 17));
    SetEnabled(!options.DisableSocketRequested && settings.ReadBool(Section, EnabledKey, false));
}

void TGPIB::SaveSettings(TFastIni& settings) {
    settings.EraseSection(Section);
    IniWriteBoolIfNotDefault(settings, Section, EnabledKey, FEnabled, false);
    IniWriteIntegerIfNotDefault(settings, Section, AddressKey, FGpibAddress, 17);
    IniWriteIntegerIfNotDefault(settings, Section, PortKey, FSocketPort, DefaultPort);
}
