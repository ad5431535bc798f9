#pragma once

#include <QCoroTask>
#include <QDBusConnection>
#include <QString>
#include <QVariant>
#include <chrono>
#include <exception>

class QDBusMessage;

// A call that the program refused, or could not answer.
class TBusError : public std::exception {
public:
    enum class TKind {
        Refused,   // the program's own error, or no such member
        NoAnswer,  // it runs, but is busy or hangs
        Gone       // it does not run, or has no bus
    };
    TBusError(TKind kind, const QString& text) : Kind(kind), Text(text), FWhat(text.toUtf8()) {}

    TKind Kind;
    QString Text;  // names the member, then what the program or the bus said

    const char* what() const noexcept override { return FWhat.constData(); }

private:
    QByteArray FWhat;
};

// A program on the session bus, as its plug-ins drive it: objects by path, members by name. Calls are coroutines that
// throw TBusError; the shut-down ends them like every wait.
class TBusClient {
public:
    struct TProgram {
        QString Service;
        QString Interfaces = QStringLiteral("PELDO");                // what the names of its interfaces begin with
        bool MayStart = false;                                       // the first call may start the program
        std::chrono::milliseconds Limit = std::chrono::seconds(25);  // of each call
    };
    explicit TBusClient(TProgram program, QDBusConnection bus = QDBusConnection::sessionBus());

    // Arrays of numbers come and go as QList<double>.
    QCoro::Task<QVariant> Get(QString path, QString property) const;
    QCoro::Task<> Set(QString path, QString property, QVariant value) const;
    QCoro::Task<QVariantList> Call(QString path, QString method, QVariantList arguments = {}) const;

private:
    static QCoro::Task<QDBusMessage> Send(TProgram program, QDBusConnection bus, QDBusMessage call, QString member);

    TProgram FProgram;
    QDBusConnection FBus;
};
