#pragma once

// One look for windows, menus and dialogs, whatever the desktop: that of the soft keys. Once, before any window exists.
void SetApplicationLook();
