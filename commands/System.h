#pragma once

#include <QCoroTask>
#include <QString>

struct TMainModule;

// The instrument and the program as a whole.

// The preset state, but holding.
QCoro::Task<> Reset(TMainModule& main);

// What is wrong with the instrument, as one text; "No failures".
QString SelfTest(const TMainModule& main);

// The emulated analyzer in place of the hardware, or not: the program ends and starts anew. While demo mode is locked
// it can only be left; locking leaves it. They throw TAbortError 200, and nothing has changed, when the new program
// cannot be started.
void SetDemo(TMainModule& main, bool on);
void LockDemo(TMainModule& main);
