#pragma once

struct TMainModule;

// Registers the handlers and refreshes of all menus, before their keys are built.
void AddKeyUnits(TMainModule& main);
