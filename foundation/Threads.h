#pragma once

#include <cstddef>
#include <functional>

// Runs `work` on this thread and, at the same time, on others: `most` in all, fewer where there are not so many cores
// or threads. So each takes the next piece of what there is to do until nothing is left. Returns when all have.
// Starting a thread takes some 50 us. `work` must not throw.
void RunOnThreads(size_t most, const std::function<void()>& work);
