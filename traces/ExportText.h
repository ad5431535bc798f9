#pragma once

#include <QByteArray>

class TDevice;

// Comment lines that tell which analyzer has measured, and the time of the export.
QByteArray ExportHead(const TDevice& device);
