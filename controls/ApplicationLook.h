#pragma once

// One look for windows, menus and dialogs, whatever the desktop: that of the soft keys. File dialogs only choose names.
// Once, before any window exists.
void SetApplicationLook();
