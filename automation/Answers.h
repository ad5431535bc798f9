#pragma once

#include <QCoroTask>
#include <QDBusMessage>
#include <memory>

#include "automation/Call.h"

// Carries out a call that came over the bus, and returns what is to be sent: the answer, or the error. `caller` is busy
// while a call lasts that its next ones count on.
QCoro::Task<QDBusMessage> AnswerCall(TAutomationCall::TServices services, std::shared_ptr<TBusCaller> caller,
                                     QDBusMessage message);

// What everybody gets when the program ends.
QDBusMessage RefuseCall(const QDBusMessage& message);
