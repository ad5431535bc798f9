#pragma once

#include <QDBusConnection>
#include <QString>

#include "foundation/Event.h"

struct TProgram;

// Tells everybody on the bus who listens what the sweep is doing, and whether there is an instrument: the signals of
// /SCPI/EVENts.
class TBusEvents {
public:
    TBusEvents(TProgram& program, QDBusConnection bus);

    // How things stand, to this client alone.
    void TellState(const QString& client) const;

private:
    void SendState(const QString& client = {}) const;
    void SendReady(const QString& client = {}) const;
    void Send(const QString& name, const QString& client) const;
    void ReadyChanged();

    TProgram& FProgram;
    QDBusConnection FBus;
    bool FReady;
    TListeners FListeners;
};
