#pragma once

#include <QCoreApplication>
#include <QCoroTask>
#include <QDeadlineTimer>
#include <QString>
#include <QThread>
#include <exception>
#include <memory>
#include <optional>
#include <ostream>
#include <stdexcept>
#include <type_traits>

#include "foundation/Errors.h"

// What tests of every folder use.

// The folder tests/ of the sources, ending in "/".
QString TestsFolder();

inline void PrintTo(const QString& text, std::ostream* out) {
    *out << '"' << text.toStdString() << '"';
}

// The number with which something is refused; 0 when it is not.
template <class F>
int ErrorOf(F action) {
    try {
        action();
    } catch (const TAbortError& refused) {
        return refused.Number;
    }
    return 0;
}

// Runs the event loop until `done` or until the time is over; returns whether it was done. `done` is not asked again
// after it was true, so it may take what it looks at. The usual time is long enough for a computer that is very busy.
template <class F>
bool WaitUntil(F done, int milliseconds = 60000) {
    const QDeadlineTimer limit(milliseconds);
    while (!done()) {
        if (limit.hasExpired()) return false;
        QCoreApplication::processEvents();
        if (done()) return true;
        QThread::usleep(200);
    }
    return true;
}

namespace Support {

template <class T>
struct TOutcome {
    std::optional<std::conditional_t<std::is_void_v<T>, bool, T>> Result;
    std::exception_ptr Failure;
};

template <class T>
QCoro::Task<> Keep(QCoro::Task<T> task, std::shared_ptr<TOutcome<T>> outcome) {
    try {
        if constexpr (std::is_void_v<T>) {
            co_await task;
            outcome->Result = true;
        } else {
            outcome->Result = co_await std::move(task);
        }
    } catch (...) {
        outcome->Failure = std::current_exception();
    }
}

}  // namespace Support

// Runs a coroutine to its end and returns its result or throws what it threw. Throws when it does not end in time.
template <class T>
T RunTask(QCoro::Task<T> task, int milliseconds = 60000) {
    const auto outcome = std::make_shared<Support::TOutcome<T>>();
    Support::Keep(std::move(task), outcome);
    if (!WaitUntil([&] { return outcome->Result || outcome->Failure; }, milliseconds))
        throw std::runtime_error("The coroutine did not end in time");
    if (outcome->Failure) std::rethrow_exception(outcome->Failure);
    if constexpr (!std::is_void_v<T>) return std::move(*outcome->Result);
}
