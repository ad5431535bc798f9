#pragma once

#include <QString>

#include "foundation/Event.h"

class TInstanceLock;

// What concerns the program as a whole.

// "a.b.c.d"
QString ProgramVersion();

// Starts the program anew with the command line of this one, and returns whether that worked; this one has to end then.
// The new program waits until the whole process of this one is gone, so that it finds all settings and the analyzer
// free.
bool RestartProgram();
// Just before that. The new program gets the environment of this one.
extern const TEvent<> OnRestart;

// Whether another program is about to take the place of one that restarts itself.
bool IsRestarting();
// First of all at the start: waits for the end of a program that restarts itself. The one that takes its place keeps
// the result until it can be reached.
TInstanceLock WaitForRestart();

// The path of a file for fixture simulation: a bare name lies in the folder "FixtureSim", ".s2p" is added when there is
// no extension.
QString FixtureSimFileName(const QString& name);

// Starts the on-screen keyboard: the command in PELDO_KEYBOARD, else the first known one that is installed. Returns
// whether there is one.
bool ShowOnScreenKeyboard();
