#pragma once

#include <QScopeGuard>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

// Somebody's interest in an event: it ends with this object, which may outlive the event.
class [[nodiscard]] TListener {
public:
    TListener() = default;
    TListener(TListener&&) noexcept = default;
    TListener& operator=(TListener&&) noexcept = default;

    void End() noexcept { FPlace.reset(); }

private:
    template <class... A>
    friend class TEvent;
    explicit TListener(std::shared_ptr<const void> place) noexcept : FPlace(std::move(place)) {}

    std::shared_ptr<const void> FPlace;
};

// For those who listen to many.
class TListeners {
public:
    void operator+=(TListener listener) { FListeners.push_back(std::move(listener)); }
    void End() noexcept { FListeners.clear(); }

private:
    std::vector<TListener> FListeners;
};

// An event of an object: a member to which everybody may listen who wants to know.
//
//     FListener = scanner.OnChange.Listen([this] { ShowSettings(); });
//
// The handlers run in the order in which they came. Each may end its own listening and that of others, listen anew, or
// destroy the object that owns the event: nobody else is called then. Who comes while the event fires hears it from the
// next time on. An exception goes to whoever fires, and the handlers after it are left out.
template <class... A>
class TEvent {
public:
    using THandler = std::function<void(A...)>;

    TEvent() = default;
    TEvent(const TEvent&) = delete;
    TEvent& operator=(const TEvent&) = delete;
    ~TEvent() {
        if (FList) FList->Places.clear();
    }

    [[nodiscard]] TListener Listen(THandler handler) const {
        if (!FList) FList = std::make_shared<TList>();
        const auto place = std::make_shared<const TPlace>(std::make_shared<const THandler>(std::move(handler)));
        FList->Tidy();
        FList->Places.push_back(place);
        return TListener(place);
    }

    void operator()(A... arguments) const {
        const std::shared_ptr<TList> list = FList;  // outlives the event
        if (!list) return;
        ++list->Firing;
        const auto end = qScopeGuard([&list] {
            --list->Firing;
            list->Tidy();
        });
        const size_t count = list->Places.size();
        for (size_t i = 0; i < count && i < list->Places.size(); ++i) {
            // The handler lives until it returns, its place only as long as somebody listens.
            TPlace handler;
            if (const auto place = list->Places[i].lock()) handler = *place;
            if (handler) (*handler)(arguments...);
        }
    }

private:
    // The listeners own their places.
    using TPlace = std::shared_ptr<const THandler>;
    struct TList {
        std::vector<std::weak_ptr<const TPlace>> Places;
        int Firing = 0;

        void Tidy() {
            if (Firing == 0) std::erase_if(Places, [](const auto& place) { return place.expired(); });
        }
    };

    mutable std::shared_ptr<TList> FList;
};
