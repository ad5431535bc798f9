#include "scpi/Gpib.h"

#include <QFile>

#include "commands/Program.h"
#include "foundation/FastIni.h"
#include "foundation/Files.h"
#include "foundation/StartOptions.h"
#include "scpi/Session.h"
#include "ui/MainModule.h"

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

TGPIB::TGPIB(TProgram& program) : FProgram(program) {
    const TStatusTree& status = FProgram.Status;
    const auto forEachSession = [this](void (TDeviceFunctions::*work)()) {
        return [this, work] { ForEachSession([work](TDeviceFunctions& session) { (session.*work)(); }); };
    };
    FListeners += status.OnStatusBits.Listen([this](uint8_t bits, bool set) {
        ForEachSession([=](TDeviceFunctions& session) { session.SetStatusByteBits(bits, set); });
    });
    FListeners += status.OnSweepComplete.Listen(forEachSession(&TDeviceFunctions::CompletePendingOperation));
    FListeners += status.OnSweepStart.Listen(forEachSession(&TDeviceFunctions::InterruptPendingOperation));
    FListeners += status.OnStateChange.Listen(forEachSession(&TDeviceFunctions::OnScannerStateChange));
    FProgram.Main.RemoteServer = this;
}

TGPIB::~TGPIB() {
    FProgram.Main.RemoteServer = nullptr;
}

template <class F>
void TGPIB::ForEachSession(F work) {
    if (!FListener) return;
    for (const auto& session : FListener->Sessions()) work(*session);
}

void TGPIB::SetEnabled(bool on) {
    if (on == FEnabled) return;
    if (on) {
        FListener = std::make_unique<TDeviceFramework>(FProgram);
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

void TGPIB::LoadSettings() {
    const TStartOptions& options = StartOptions();
    const auto enableAsAsked = [&] {
        SetSocketPort(ValidPort(options.CommandLineSocketPort));
        SetEnabled(true);
    };
    if (!QFile::exists(SettingsFile())) {
        if (options.EnableSocketRequested) enableAsAsked();
        if (options.DisableSocketRequested) SetEnabled(false);
    } else if (options.EnableSocketRequested) {
        enableAsAsked();
    } else {
        const TFastIni ini(SettingsFile());
        SetSocketPort(ValidPort(ini.ReadInteger(Section, PortKey, DefaultPort)));
        FGpibAddress = static_cast<uint16_t>(ini.ReadInteger(Section, AddressKey, 17));
        SetEnabled(!options.DisableSocketRequested && ini.ReadBool(Section, EnabledKey, false));
    }
}

void TGPIB::SaveSettings() {
    try {
        TFastIni ini(SettingsFile());
        ini.EraseSection(Section);
        IniWriteBoolIfNotDefault(ini, Section, EnabledKey, FEnabled, false);
        IniWriteIntegerIfNotDefault(ini, Section, AddressKey, FGpibAddress, 17);
        IniWriteIntegerIfNotDefault(ini, Section, PortKey, FSocketPort, DefaultPort);
        ini.UpdateFile();
    } catch (const TFileError&) {
        // The program is about to end, and the old settings are whole.
    }
}
