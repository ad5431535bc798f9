#include "foundation/Threads.h"

#include <algorithm>
#include <system_error>
#include <thread>
#include <vector>

void RunOnThreads(size_t most, const std::function<void()>& work) {
    std::vector<std::jthread> helpers;
    try {
        most = std::min<size_t>(most, std::thread::hardware_concurrency());
        while (helpers.size() + 1 < most) helpers.emplace_back(work);
    } catch (const std::system_error&) {
        // The threads that there are will do.
    }
    work();
}
