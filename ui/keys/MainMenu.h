#pragma once

struct TMainModule;

// The menu bar offers the first two levels of the soft keys: a menu for each key of the root bar, an item for each key
// of the bar that it opens. An item does what its key does.
void BuildMainMenu(TMainModule& main);
