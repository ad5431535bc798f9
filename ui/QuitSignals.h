#pragma once

#include <functional>

// Calls `quit` on the main thread, guarded, when the process is asked to end (SIGTERM, SIGINT, SIGHUP). A second signal
// ends the process at once. Once in a program, after the application object exists.
void OnQuitSignal(std::function<void()> quit);
