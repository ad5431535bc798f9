#include "instrument/KeepAwake.h"

#include <QDBusMessage>

namespace {

QDBusPendingCall AskForLock(const QDBusConnection& bus) {
    QDBusMessage call = QDBusMessage::createMethodCall(
        QStringLiteral("org.freedesktop.login1"), QStringLiteral("/org/freedesktop/login1"),
        QStringLiteral("org.freedesktop.login1.Manager"), QStringLiteral("Inhibit"));
    call.setArguments({QStringLiteral("sleep:idle"), QStringLiteral("PELDO"),
                       QStringLiteral("An analyzer is connected"), QStringLiteral("block")});
    return bus.asyncCall(call);
}

}  // namespace

TKeepAwake::TKeepAwake(const QDBusConnection& bus) : FLock(AskForLock(bus)) {}
