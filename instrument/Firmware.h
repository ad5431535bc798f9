#pragma once

#include <QByteArray>
#include <QString>

#include "instrument/UsbIo.h"

// The programs of the analyzers' signal processors. An analyzer that was switched on waits for one, and comes back as
// another USB device when it runs. They are not part of this program: a person puts them into the data folder.

// The identity service can set this bit in the product id of an instrument: it then takes another image.
constexpr uint16_t MarkedProductId = 0x8000;

// The name of the image for a device that waits for one.
QString FirmwareName(const TUsbIds& ids, int row);

// The image of this name; empty when it is missing or damaged. The log tells why, once for each name.
QByteArray LoadFirmware(const QString& name);

// Sends an image, starts it, and waits until the device has left the bus: whoever found it there would load it again.
// False when the device refuses. Blocks.
bool UploadDspFirmware(TAbstractUSBIO& device, const QByteArray& image);
