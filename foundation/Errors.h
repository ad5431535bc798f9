#pragma once

#include <QByteArray>
#include <QString>
#include <exception>
#include <functional>
#include <utility>

// The failures of the program. Every text is for people; Number is what remote clients see.

// A kind of refusal that remote clients know by its number.
struct TErrorKind {
    int Number;
    const char16_t* Text;
};

// A refused request or a procedure that was given up. `Number` is the error number that the remote doors report, 0 when
// there is none. At the event loop it ends the work in hand in silence: whoever asked has been told.
class TAbortError : public std::exception {
public:
    explicit TAbortError(int number, QString text = {});
    explicit TAbortError(TErrorKind kind) : TAbortError(kind.Number, QString::fromUtf16(kind.Text)) {}

    int Number = 0;
    QString Text;

    const char* what() const noexcept override { return FWhat.constData(); }

private:
    QByteArray FWhat;
};

// A file that cannot be read, or was not written. The old file is whole.
class TFileError : public std::exception {
public:
    explicit TFileError(QString text);

    QString Text;

    const char* what() const noexcept override { return FWhat.constData(); }

private:
    QByteArray FWhat;
};

// Where failures go that reached the event loop. The main window shows a message box; until it has set the reporter,
// and in programs without one, the text goes to the standard error output.
using TErrorReporter = std::function<void(const QString& text)>;
void SetErrorReporter(TErrorReporter reporter);
void ReportError(const QString& text) noexcept;

// Reports the exception in flight: silent for TAbortError. Call it from a catch block only.
void ReportCurrentException() noexcept;

// The guard around every entry from Qt's event loop: slots, timers, sockets, the bus. Exceptions end here.
template <class F>
void GuardedEvent(F&& work) noexcept {
    try {
        std::forward<F>(work)();
    } catch (...) {
        ReportCurrentException();
    }
}

// `work` as a slot that is guarded. For connect(): connect(key, &QPushButton::clicked, this, Guarded([=] { ... })).
template <class F>
auto Guarded(F work) {
    return [work = std::move(work)](auto&&... arguments) mutable {
        if constexpr (std::is_invocable_v<F&, decltype(arguments)...>)
            GuardedEvent([&] { work(std::forward<decltype(arguments)>(arguments)...); });
        else
            GuardedEvent([&] { work(); });
    };
}
