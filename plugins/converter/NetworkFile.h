#pragma once

#include <QString>
#include <span>

#include "plugins/converter/ReferenceModel.h"

// Writes the reference as a matched two-port in a Touchstone file: its response as S21 and the inverse as S12; turned
// round the other way about. Throws TFileError; the old file is whole then.
void WriteRefTouchstone(const QString& path, std::span<const TTableData> response, bool turned);
