#pragma once

#include <QString>
#include <cstdint>

#include "foundation/Event.h"

class TFastIni;
class TSettings;

// The SCPI server as the rest of the program sees it.
class TRemoteServer {
public:
    virtual ~TRemoteServer() = default;

    virtual bool Enabled() const = 0;
    // Throws TFileError when the port cannot be had: the server is off then, and tries again at the next start.
    virtual void SetEnabled(bool on) = 0;
    // Why it is off although it should be on; empty otherwise.
    virtual QString Obstacle() const = 0;
    virtual uint16_t SocketPort() const = 0;
    // Ignored while the server is on.
    virtual void SetSocketPort(uint16_t port) = 0;

    // The command line comes before the settings. A port that cannot be had is no failure here.
    virtual void LoadSettings(const TSettings& settings) = 0;
    virtual void SaveSettings(TFastIni& settings) = 0;
    // Frees the port for the program that is started in place of this one. What is saved later stays as it was.
    virtual void Suspend() = 0;

    TEvent<> OnChange;  // the port, or on and off
};
