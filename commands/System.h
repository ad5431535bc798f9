#pragma once

#include <QCoroTask>
#include <QString>

struct TProgram;

// The instrument and the program as a whole.

// The preset state, but holding.
QCoro::Task<> Reset(TProgram& program);

// What is wrong with the instrument, as one text; "No failures".
QString SelfTest(const TProgram& program);

// Settings that count from the next start on: the program ends and starts anew. They throw TFileError, and nothing has
// changed, when the new program cannot be started.

// The emulated analyzer in place of the hardware, or not. While demo mode is locked it can only be left; locking leaves
// it.
void SetDemo(TProgram& program, bool on);
void LockDemo(TProgram& program);
// Takes analyzers of this family only.
void SetModelFamily(TProgram& program, int family);
