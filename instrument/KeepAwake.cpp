#include "instrument/KeepAwake.h"

#include <QDBusConnection>
#include <QDBusMessage>

namespace {

QDBusPendingCall AskForLock() {
    QDBusMessage call = QDBusMessage::createMethodCall(
        QStringLiteral("org.freedesktop.login1"), QStringLiteral("/org/freedesktop/login1"),
        QStringLiteral("org.freedesktop.login1.Manager"), QStringLiteral("Inhibit"));
    call.setArguments({QStringLiteral("sleep:idle"), QStringLiteral("PELDO"),
                       QStringLiteral("An analyzer is connected"), QStringLiteral("block")});
    return QDBusConnection::systemBus().asyncCall(call);
}

}  // namespace

TKeepAwake::TKeepAwake() : FLock(AskForLock()) {}
