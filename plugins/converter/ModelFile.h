#pragma once

#include <QString>
#include <optional>

#include "plugins/converter/ReferenceModel.h"

struct TVariant;

// Files of models: "Kavik.ini", which a plug-in keeps for itself, and those that people save. A bare name lies in the
// data folder; ".ini" is added when there is no extension.

// Throws TFileError; the old file is whole then.
void SaveModel(const QString& name, const TVariant& variant, const TReferenceModel& model);

// Nothing when there is no such file. Throws TFileError when it holds no model of this plug-in: the other one's looks
// much the same.
std::optional<TReferenceModel> LoadModel(const QString& name, const TVariant& variant);

// A value of a model as its files and the form write it.
QString ModelNumber(double value);
