#pragma once

#include <algorithm>
#include <cstddef>
#include <list>
#include <memory>
#include <mutex>

// What was worked out for the settings of late, so that traces with the same settings share it and the next sweep finds
// it. Forgets what was not asked for the longest time once all together takes too much room.
//
// TValue has a TKey, which its constructor takes, and tells its Bytes(). Several threads may ask at once.
template <class TValue>
class TWorkCache {
public:
    using TKey = typename TValue::TKey;

    using TShared = std::shared_ptr<const TValue>;

    TShared Get(const TKey& key) {
        if (TShared known = Find(key)) return known;
        // Nobody waits for it: a thread that wants the same at this moment makes its own.
        TShared made = std::make_shared<const TValue>(key);
        const std::lock_guard lock(FMutex);
        FValues.remove_if([&](const TShared& value) { return value->Key == key; });
        FValues.push_front(made);
        size_t bytes = 0;
        const auto tooMuch = std::find_if(std::next(FValues.begin()), FValues.end(),
                                          [&](const TShared& value) { return (bytes += value->Bytes()) > Room; });
        FValues.erase(tooMuch, FValues.end());
        return made;
    }

private:
    static constexpr size_t Room = size_t{64} << 20;

    TShared Find(const TKey& key) {
        const std::lock_guard lock(FMutex);
        const auto found = std::ranges::find_if(FValues, [&](const TShared& value) { return value->Key == key; });
        if (found == FValues.end()) return nullptr;
        FValues.splice(FValues.begin(), FValues, found);
        return FValues.front();
    }

    std::mutex FMutex;
    std::list<TShared> FValues;
};
