#pragma once

#include <QByteArray>
#include <QString>

class TChannels;
class TFixtParam;
class TMeasurement;
class TRangeView;
struct TCsvOptions;
struct TProgram;
struct TTouchstoneOptions;
enum class TFileKind : int;

// Files that remote clients name. A bare name lies in the folder of its kind and gets the extension of its kind; for
// the operations on files as such, relative names begin at the data folder. Without another number given, a failure is
// TFileError or TAbortError 200.

// Tables of the active channel and its active trace: Limit, Ripple, Segment.
void LoadTable(const TChannels& channels, TFileKind kind, const QString& name);
void StoreTable(const TChannels& channels, TFileKind kind, const QString& name);

// Points that were not measured yet would spoil a file, or look like perfect isolation in it. Throws TFileError while the
// traces of the channel wait for the end of their first sweep; so do the functions that write them.
void RequireSweep(const TRangeView& view);
// The same for what the channel itself has measured: a client may have written data into its traces.
void RequireNetwork(const TRangeView& view);
// What the traces of a channel show: stimuli and values.
void WriteTraceData(const TRangeView& view, const QString& name, const TCsvOptions& options);
// The same for the active trace alone.
void StoreTraceData(const TChannels& channels, const QString& name);

// Shows a network in place of measured data, which ends the sweep.
void ShowNetwork(TRangeView& view, const TFixtParam& network);
// The same with that of a Touchstone file. `adapt`: the channel sweeps the frequencies of the file from then on.
void LoadNetwork(TRangeView& view, const QString& name, bool adapt);
// The network becomes the only memory of the trace.
void LoadTraceMemory(TMeasurement& trace, const QString& name, bool adapt);

// The active trace of a channel as a Touchstone file.
void WriteNetwork(const TRangeView& view, const QString& name, const TTouchstoneOptions& options);
// The same for the active channel, as the program's options say.
void StoreNetwork(const TProgram& program, const QString& name);
// Files have this one port from then on. Throws TAbortError 222 for a port that sends nothing.
void ChooseOnePort(TProgram& program, int port);
int ChosenPort(const TProgram& program);

// The calibration of a channel. Storing none is an error, and so is a file without one.
void LoadCalibration(TRangeView& view, const QString& name);
void StoreCalibration(const TRangeView& view, const QString& name);

// A folder that exists already is as good, and so is a file that is gone already.
void MakeFolder(const QString& name);
void DeleteFile(const QString& name);
void CopyFile(const QString& from, const QString& to);  // replaces the other one
// The beginning of a regular file, `limit` bytes at most. Throws TAbortError 256 when there is none.
QByteArray ReadFileBlock(const QString& name, qint64 limit);
