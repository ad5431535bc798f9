#pragma once

#include <QString>

// Files by which the session bus starts the program when a client calls it: they count at once, and for this user.

// Throws TFileError.
void RegisterProgram(const QString& program);
void UnregisterProgram();
