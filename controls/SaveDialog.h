#pragma once

#include <QString>
#include <functional>

class QFileDialog;

// Asks for the name of a file to write; empty when cancelled. `complete` gives the typed name its extension. The person
// is asked before another file is replaced, and can make a new folder: nothing else of the dialog changes the disk (see
// SetApplicationLook).
QString AskNameToSave(QFileDialog& dialog, const std::function<QString(const QString& typed)>& complete);
