#pragma once

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVirtualObject>
#include <QHash>
#include <QProcess>
#include <QStringList>
#include <QVariant>
#include <functional>

// A message bus that belongs to one test.
class TTestBus {
public:
    TTestBus();
    ~TTestBus();

    // Each name is a connection of its own; the same name gives the same one.
    QDBusConnection Connect(const QString& name);
    const QString& Address() const noexcept { return FAddress; }

private:
    QProcess FDaemon;
    QString FAddress;
    QStringList FConnections;
};

// A program on the bus that has properties, and methods without an answer. It replies to whoever asks, notes what was
// asked, and can fail in the ways in which programs do.
class TStandInProgram : public QDBusVirtualObject {
public:
    // `interfaces` is what the names of its interfaces begin with.
    TStandInProgram(TTestBus& bus, const QString& service, const QString& interfaces = QStringLiteral("PELDO"));
    ~TStandInProgram() override;

    // By path, blank and name: "/SCPI/SENSe/1/FREQuency STARt".
    QHash<QString, QVariant> Properties;
    QStringList Methods;                                        // the same
    QStringList Written;                                        // "PATH NAME=VALUE", in order
    std::function<void(const QString& name, QVariant&)> OnSet;  // may change what is kept
    bool Hangs = false;                                         // calls get no answer

    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& call, const QDBusConnection& connection) override;

private:
    QDBusConnection FConnection;
    QString FInterfaces;
};
