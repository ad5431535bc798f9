#pragma once

#include <QString>

class TFileKinds;
enum class TFileKind : int;

// Asks the user for a file of this kind and remembers its folder; empty when cancelled or without a window. `filter` is
// that of QFileDialog: "Config files (*.cfg);;All files (*.*)".
QString AskFile(TFileKinds& kinds, TFileKind kind, const QString& filter, bool save);
