#pragma once

#include <cstddef>
#include <functional>

// Runs `work` on this thread and, at the same time, on others: `most` in all, fewer where there are not so many cores
// or threads. So each takes the next piece of what there is to do until nothing is left. Returns when all have.
// Starting a thread takes some 50 us. `work` must not throw.
void RunOnThreads(size_t most, const std::function<void()>& work);

// Cuts what there is to do into pieces of `size` and does them on as many threads as pay: work(first, count) for each.
// `work` must not throw.
void DoInPieces(size_t count, size_t size, const std::function<void(size_t first, size_t count)>& work);
