#pragma once

#include <QDBusMessage>
#include <QString>
#include <deque>

// A client of the program, from its first call until its connection to the bus ends.
struct TBusCaller {
    QString Name;                      // of its connection
    std::deque<QDBusMessage> Calls{};  // that have come, and have not begun
    bool Busy = false;                 // a call lasts, and the next ones count on its end
    int Running = 0;                   // calls that have begun and not ended
    bool HasLeft = false;
};
