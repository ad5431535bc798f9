#pragma once

#include <QDBusConnection>
#include <QDBusPendingCall>

// Keeps the computer from falling asleep as long as it lives, if the system has a login manager that can. It asks and
// does not wait for the answer.
class TKeepAwake {
public:
    explicit TKeepAwake(const QDBusConnection& bus = QDBusConnection::systemBus());

private:
    QDBusPendingCall FLock;  // its reply holds the descriptor whose closing lets the computer sleep again
};
