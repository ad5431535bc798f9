#include "instrument/UsbIdentity.h"

#include <algorithm>

#include "foundation/ByteBlocks.h"
#include "instrument/Firmware.h"

namespace {

constexpr int VendorPlace = 4, ProductPlace = 6, ReleasePlace = 16, ChecksumPlace = UsbIdentitySize - 4;

template <class T>
void Put(QByteArray& block, int place, T value) {
    qToLittleEndian(value, block.data() + place);
}

}  // namespace

std::optional<int> ModelOfRelease(uint16_t release) {
    const auto found = std::ranges::find_if(KnownDevices, [release](const TKnownDevice& model) {
        return model.Facts.StoredIdentity && (release == model.BootRelease || release == model.RunningRelease);
    });
    if (found == KnownDevices.end()) return {};
    return static_cast<int>(found - KnownDevices.begin());
}

std::optional<TUsbIds> ReadUsbIds(const QByteArray& block) {
    if (block.size() != UsbIdentitySize ||
        NumberAt<uint32_t>(block, ChecksumPlace) != Crc32(block.first(ChecksumPlace)))
        return {};
    return TUsbIds{NumberAt<uint16_t>(block, VendorPlace), NumberAt<uint16_t>(block, ProductPlace),
                   NumberAt<uint16_t>(block, ReleasePlace)};
}

QByteArray ReplaceUsbIds(QByteArray block, const TUsbIds& ids) {
    Put(block, VendorPlace, ids.VendorId);
    Put(block, ProductPlace, ids.ProductId);
    block[ReleasePlace + 1] = static_cast<char>(ids.Release >> 8);
    Put(block, ChecksumPlace, Crc32(block.first(ChecksumPlace)));
    return block;
}

TUsbIds ChosenUsbIds(const TDevice& device) {
    uint16_t product = KnownDevices[static_cast<size_t>(device.ModelIndex())].BootProductId;
    if (device.ProductIdBit15()) product |= MarkedProductId;
    return {device.UseAlternateVendorId() ? AlternateVendorId : MakerVendorId, product, device.DeviceRelease()};
}
