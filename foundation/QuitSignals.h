#pragma once

#include <functional>

// Calls `quit` on the main thread when the process gets SIGTERM, SIGINT or SIGHUP. If the same signal comes again, it
// ends the process at once. Must be called only once, after the application object was created.
void OnQuitSignal(std::function<void()> quit);
