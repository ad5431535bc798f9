#pragma once

#include <QCoroTask>
#include <QString>

struct TProgram;

// The instrument and the program as a whole.

// The preset state, but holding.
QCoro::Task<> Reset(TProgram& program);

// What is wrong with the instrument, as one text; "No failures".
QString SelfTest(const TProgram& program);

// What the factory has measured: the source's power, or the error terms, of which clients know two names.
enum class TFactoryCalibration : int { Power, System, Port };
// The day, as "2024, 03, 12"; the numbers are missing when it is not known.
QString FactoryCalibrationDate(const TProgram& program, TFactoryCalibration which);
// The instrument's factory data into a file, and back from there. Bare names lie in the data folder. Throw when that
// was not possible.
QCoro::Task<> BackupInstrumentMemory(TProgram& program, QString name);
QCoro::Task<> RestoreInstrumentMemory(TProgram& program, QString name);

// Settings that count from the next start on: the program ends and starts anew. They throw TFileError, and nothing has
// changed, when the new program cannot be started.

// The emulated analyzer in place of the hardware, or not. While demo mode is locked it can only be left; locking leaves
// it.
void SetDemo(TProgram& program, bool on);
void LockDemo(TProgram& program);
// Takes analyzers of this family only.
void SetModelFamily(TProgram& program, int family);
