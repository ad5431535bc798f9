#pragma once

#include <QByteArray>
#include <cstdint>
#include <optional>

#include "instrument/UsbIo.h"

// The memory of analyzers with four ports contains their USB ids in a block of its own. Service staff can change them.

constexpr uint32_t UsbIdentityAddress = 0xFDFC0;
constexpr int UsbIdentitySize = 64;

// Returns the index in KnownDevices of the model with four ports that has this release number, before or after its
// firmware is started. Returns nothing if there is none.
std::optional<int> ModelOfRelease(uint16_t release);

// Returns the ids in the block, or nothing if the block is damaged.
std::optional<TUsbIds> ReadUsbIds(const QByteArray& block);
// Replaces the ids in a valid block. The other data in the block don't change, nor does the low byte of the release
// number: it only tells whether the firmware is running, and is the same for all models.
QByteArray ReplaceUsbIds(QByteArray block, const TUsbIds& ids);

// Returns the ids that the service settings of `device` describe.
TUsbIds ChosenUsbIds(const TDevice& device);
