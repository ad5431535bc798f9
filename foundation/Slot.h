#pragma once

#include <functional>
#include <memory>
#include <utility>

// A place for one handler, where a TEvent would have one listener at most or is too slow: what is called for each
// measured point, what answers a question, the click of a key. Calling it while it is empty does nothing.
//
// The handler may replace itself, empty the slot or destroy the object that owns the slot: the call that is under way
// keeps the handler alive. Procedures that need the slot for a while take the handler out and put it back.
template <class... A>
class TSlot {
public:
    using THandler = std::function<void(A...)>;

    TSlot() = default;
    TSlot(const TSlot&) = delete;
    TSlot& operator=(const TSlot&) = delete;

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
