#pragma once

#include <algorithm>
#include <cstddef>
#include <list>

// What was worked out for the settings of late, so that traces with the same settings share it and the next sweep finds
// it. Forgets what was not asked for the longest time once all together takes too much room.
//
// TValue has a TKey, which its constructor takes, and tells its Bytes().
template <class TValue>
class TWorkCache {
public:
    using TKey = typename TValue::TKey;

    // The reference holds until the next call.
    const TValue& Get(const TKey& key) {
        const auto found = std::ranges::find(FValues, key, &TValue::Key);
        if (found != FValues.end()) {
            FValues.splice(FValues.begin(), FValues, found);
            return FValues.front();
        }
        FValues.emplace_front(key);
        size_t bytes = 0;
        const auto tooMuch = std::find_if(std::next(FValues.begin()), FValues.end(),
                                          [&](const TValue& value) { return (bytes += value.Bytes()) > Room; });
        FValues.erase(tooMuch, FValues.end());
        return FValues.front();
    }

private:
    static constexpr size_t Room = size_t{64} << 20;

    std::list<TValue> FValues;
};
