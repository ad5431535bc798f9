#pragma once

#include <QCoroTask>
#include <algorithm>
#include <atomic>
#include <chrono>
#include <coroutine>
#include <cstdint>
#include <exception>
#include <functional>
#include <memory>
#include <optional>
#include <type_traits>

#include "foundation/Errors.h"

// Waiting without blocking, for the main thread. A procedure that waits is a coroutine:
//
//     QCoro::Task<bool> Procedure(int channel) {           // arguments by value
//         const TWaitEnd end = co_await FSweepDone.Wait(10s);
//         if (end != TWaitEnd::Event) co_return false;
//         ...                                              // fetch every object anew: it may be gone
//     }
//
// Every wait ends: by its event, by Cancel() or the death of its event, by its time limit, or by the shut-down. A
// coroutine that was waiting goes on in a later turn of the event loop, never inside the call that ended the wait.
//
// Never wait inside the condition of an "if", "while" or "switch": GCC 12 lays out such a coroutine wrongly when it has
// no variable of its own, and the program crashes when it goes on.
// It also destroys twice what a lambda inside the awaited expression has captured: give such a lambda a name first.

// Set once, by the first step of the shut-down; nothing clears it. Long loops and worker threads stop on it.
extern std::atomic<bool> ProgramFinalizing;

enum class TWaitEnd { Event, Cancelled, Timeout, ShutDown };

constexpr std::chrono::milliseconds WaitForever = std::chrono::milliseconds::max();

namespace Waits {

// One coroutine that waits. It lives in the frame of that coroutine.
class TWaiter {
public:
    // A limit that has passed already ends the wait in the next turn.
    TWaiter(TWaiter** list, std::chrono::milliseconds limit) noexcept
        : FList(list), FLimit(std::max(limit, std::chrono::milliseconds(0))) {}
    ~TWaiter();
    // Only before it waits: the compiler moves it into the frame.
    TWaiter(TWaiter&& other) noexcept : TWaiter(other.FList, other.FLimit) {}
    TWaiter& operator=(TWaiter&&) = delete;

    bool await_ready() noexcept;
    void await_suspend(std::coroutine_handle<> coroutine);
    TWaitEnd await_resume() const noexcept { return FEnd; }

    void End(TWaitEnd end);
    TWaiter* Next() const noexcept { return FNext; }
    TWaiter* Previous() const noexcept { return FPrevious; }

private:
    friend class TWaitLoop;
    void Unlink() noexcept;

    TWaiter** FList;  // first waiter of the event; null for a plain delay
    std::chrono::milliseconds FLimit;
    TWaitEnd FEnd = TWaitEnd::Timeout;
    bool FLinked = false;
    bool FReady = false;
    int FTimer = 0;
    std::coroutine_handle<> FCoroutine;
    TWaiter* FNext = nullptr;
    TWaiter* FPrevious = nullptr;
    TWaiter* FAllNext = nullptr;
    TWaiter* FAllPrevious = nullptr;
};

}  // namespace Waits

// Something that coroutines wait for. Fire() lets all go on that wait at that moment; it is not remembered.
class TWaitEvent {
public:
    TWaitEvent() = default;
    ~TWaitEvent() { Cancel(); }
    TWaitEvent(const TWaitEvent&) = delete;
    TWaitEvent& operator=(const TWaitEvent&) = delete;

    [[nodiscard]] Waits::TWaiter Wait(std::chrono::milliseconds limit = WaitForever) noexcept {
        return Waits::TWaiter(&FFirst, limit);
    }
    void Fire() { EndAll(TWaitEnd::Event); }
    void Cancel() { EndAll(TWaitEnd::Cancelled); }

private:
    void EndAll(TWaitEnd end);

    Waits::TWaiter* FFirst = nullptr;
};

// A delay; ends early only at the shut-down. With something that can cancel it, wait for that with a limit instead.
[[nodiscard]] inline Waits::TWaiter Delay(std::chrono::milliseconds time) noexcept {
    return Waits::TWaiter(nullptr, time);
}

// How much of its time a delay takes: 1. Simulated hardware is ready sooner than the real one, so its tests set less.
extern std::atomic<double> DelayScale;

// As above, but throws TAbortError("Finalized") when the program ends: for procedures that just stop there.
QCoro::Task<> DelayOrAbort(std::chrono::milliseconds time);

// First step of the shut-down: sets ProgramFinalizing and ends every wait. Returns when no coroutine waits any more;
// waits that begin later end at once.
void EndAllWaits();

// Runs `work` on the main thread in a later turn of its event loop, guarded. From any thread.
void CallOnMain(std::function<void()> work);

// Starts a coroutine that nobody waits for; a failure that leaves it is reported like one of a slot.
void StartTask(QCoro::Task<> task);

namespace Waits {
void RunInBackground(std::function<void()> work);
}

// Runs `work` on a worker thread while the calling coroutine waits, and returns its result or throws what it threw.
// Work that takes long must look at ProgramFinalizing. `work` owns what it uses: the caller's objects may be gone.
template <class F, class R = std::invoke_result_t<F>>
QCoro::Task<R> RunInThread(F work) {
    struct TState {
        TWaitEvent Done;
        std::exception_ptr Failure;
        std::conditional_t<std::is_void_v<R>, std::optional<bool>, std::optional<R>> Result;
    };
    const auto state = std::make_shared<TState>();
    Waits::RunInBackground([state, task = std::move(work)]() mutable {
        try {
            if constexpr (std::is_void_v<R>) {
                task();
                state->Result = true;
            } else {
                state->Result = task();
            }
        } catch (...) {
            state->Failure = std::current_exception();
        }
        CallOnMain([state = std::move(state)] { state->Done.Fire(); });
    });
    const TWaitEnd end = co_await state->Done.Wait();
    if (end != TWaitEnd::Event) throw TAbortError(0, QStringLiteral("Finalized"));
    if (state->Failure) std::rethrow_exception(state->Failure);
    if constexpr (!std::is_void_v<R>) co_return std::move(*state->Result);
}

// Milliseconds of the steady clock, which start again at 0 every 49 days: compare differences of uint32_t only.
inline uint32_t TickMs() noexcept {
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    return static_cast<uint32_t>(std::chrono::duration_cast<std::chrono::milliseconds>(now).count());
}

// A stopwatch on the steady clock.
class TStopwatch {
public:
    void Restart() noexcept { FStart = std::chrono::steady_clock::now(); }
    double Seconds() const noexcept {
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - FStart).count();
    }

private:
    std::chrono::steady_clock::time_point FStart = std::chrono::steady_clock::now();
};
