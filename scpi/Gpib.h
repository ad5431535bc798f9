#pragma once

#include <cstdint>
#include <memory>

#include "foundation/Event.h"
#include "scpi/DeviceFramework.h"
#include "ui/RemoteServer.h"

// The SCPI server: its settings, and its listener while it is on. It tells all clients what the status registers say.
class TGPIB : public TRemoteServer {
public:
    explicit TGPIB(TProgram& program);
    ~TGPIB() override;

    bool Enabled() const override { return FEnabled; }
    void SetEnabled(bool on) override;
    uint16_t SocketPort() const override { return FSocketPort; }
    void SetSocketPort(uint16_t port) override;

    // The command line comes before the settings file.
    void LoadSettings() override;
    void SaveSettings() override;
    void Suspend() override { FListener.reset(); }

private:
    template <class F>
    void ForEachSession(F work);

    TProgram& FProgram;
    uint16_t FGpibAddress = 17;  // only kept for those who set it
    uint16_t FSocketPort = 5025;
    bool FEnabled = false;
    std::unique_ptr<TDeviceFramework> FListener;
    TListeners FListeners;
};
