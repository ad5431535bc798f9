#pragma once

struct TMainModule;

// Builds the menus of the main window, soft keys and menu bar, and registers what keeps them up to date. Once, when the
// areas of the window are there: handlers are registered, MainFrm.Keys is loaded into SoftKeyBar, and the keys are
// fitted to the model of the analyzer.
void AddKeyUnits(TMainModule& main);
