#pragma once

// Makes screen readers and test tools see soft keys as what they are: buttons, check boxes and radio buttons, pressed
// by the same way as with the pointer. Called by every key; the first call counts.
void InstallSoftKeyAccessibility();
