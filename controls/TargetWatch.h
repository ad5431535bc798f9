#pragma once

#include <functional>

class QObject;

// Calls `drop` soon after `alive` has become false: no editor outlives what it edits. Nothing to watch while `alive` is
// empty. Ends with the editor.
void WatchTarget(QObject& editor, std::function<bool()> alive, std::function<void()> drop);
