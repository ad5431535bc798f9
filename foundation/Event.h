#pragma once

#include <functional>
#include <memory>
#include <utility>

// An event of an object: one slot, filled by one setter. Firing it while it is empty does nothing.
//
// The handler may replace itself, empty the event or destroy the object that owns the event: the call that is under
// way keeps the handler alive. Procedures that need the event for a while take the handler out and put it back.
template <class... A>
class TEvent {
public:
    using THandler = std::function<void(A...)>;

    TEvent() = default;
    TEvent(const TEvent&) = delete;
    TEvent& operator=(const TEvent&) = delete;

    void Set(THandler handler) { FHandler = handler ? std::make_shared<const THandler>(std::move(handler)) : nullptr; }
    void Clear() noexcept { FHandler.reset(); }

    // What Take() returns goes back with Restore(), unchanged.
    using TSaved = std::shared_ptr<const THandler>;
    [[nodiscard]] TSaved Take() noexcept { return std::exchange(FHandler, nullptr); }
    void Restore(TSaved saved) noexcept { FHandler = std::move(saved); }

    explicit operator bool() const noexcept { return FHandler != nullptr; }

    void operator()(A... arguments) const {
        if (const TSaved handler = FHandler) (*handler)(std::forward<A>(arguments)...);
    }

private:
    TSaved FHandler;
};
