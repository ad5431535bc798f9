#pragma once

#include <cstdint>
#include <memory>

#include "foundation/Event.h"
#include "program/RemoteServer.h"
#include "scpi/DeviceFramework.h"

// The SCPI server: its settings, and its listener while it is on. It tells all clients what the status registers say.
class TGPIB : public TRemoteServer {
public:
    TGPIB(TProgram& program, TStatusTree& status);
    ~TGPIB() override;

    bool Enabled() const override { return FListener != nullptr; }
    void SetEnabled(bool on) override;
    QString Obstacle() const override { return FObstacle; }
    uint16_t SocketPort() const override { return FSocketPort; }
    void SetSocketPort(uint16_t port) override;

    void LoadSettings(const TSettings& settings) override;
    void SaveSettings(TFastIni& settings) override;
    void Suspend() override { FListener.reset(); }

private:
    void Switch(bool on);
    template <class F>
    void ForEachSession(F work);

    TProgram& FProgram;
    TStatusTree& FStatus;
    uint16_t FGpibAddress = 17;  // only kept for those who set it
    uint16_t FSocketPort = 5025;
    bool FWanted = false;  // on
    QString FObstacle;
    std::unique_ptr<TDeviceFramework> FListener;
    TListeners FListeners;
};
