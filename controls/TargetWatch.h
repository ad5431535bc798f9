#pragma once

#include <functional>

class QWidget;

// Calls `drop` soon after `alive` has become false: no editor outlives what it edits, and nobody else gets what is
// still typed for it. Does nothing if `alive` is empty. Ends with the editor.
void WatchTarget(QWidget& editor, std::function<bool()> alive, std::function<void()> drop);
