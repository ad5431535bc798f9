#include "instrument/Firmware.h"

#include <QDebug>
#include <algorithm>
#include <charconv>
#include <mutex>
#include <optional>
#include <set>
#include <string_view>

#include "foundation/Errors.h"
#include "foundation/Files.h"
#include "foundation/ResourceFile.h"

namespace {

constexpr uint8_t LoadChunk = 8;
constexpr uint8_t StartProgram = 10;
constexpr qsizetype ChunkSize = 1024;
constexpr qsizetype LargestImage = 65535;  // the offset of a chunk has 16 bits

// One byte a line, "0x" and one or two hexadecimal digits. None when anything else is found.
std::optional<QByteArray> ParseImage(std::string_view text) {
    constexpr std::string_view lineEnds = "\r\n";
    QByteArray image;
    while ((text.remove_prefix(std::min(text.find_first_not_of(lineEnds), text.size())), !text.empty())) {
        std::string_view digits = text.substr(0, text.find_first_of(lineEnds));
        text.remove_prefix(digits.size());
        if (!digits.starts_with("0x")) return {};
        digits.remove_prefix(2);
        uint8_t byte = 0;
        const auto [end, error] = std::from_chars(digits.begin(), digits.end(), byte, 16);
        if (error != std::errc() || end != digits.end() || digits.size() > 2) return {};
        image.append(static_cast<char>(byte));
    }
    return image;
}

void ReportOnce(const QString& name, const QString& reason) {
    static std::mutex lock;
    static std::set<QString> reported;
    const std::lock_guard guard(lock);
    if (reported.insert(name).second)
        qWarning().noquote() << QStringLiteral("An analyzer waits for its firmware \"%1\": %2").arg(name, reason);
}

}  // namespace

QString FirmwareName(const TUsbIds& ids, int row) {
    const TKnownDevice& known = KnownDevices[static_cast<size_t>(row)];
    if (ids.VendorId == AlternateVendorId) return known.AlternateVendorFirmwareName;
    if (ids.ProductId & MarkedProductId) return known.MarkedProductFirmwareName;
    return known.DefaultFirmwareName;
}

QByteArray LoadFirmware(const QString& name) {
    try {
        const TResourceFile file(name);
        const QByteArray& text = file.Data();
        const std::optional<QByteArray> image = ParseImage({text.data(), static_cast<size_t>(text.size())});
        if (image && !image->isEmpty() && image->size() <= LargestImage) return *image;
        ReportOnce(name, text.isEmpty() ? QStringLiteral("it is not in the folder %1").arg(DataFolder(u"Resources"))
                                        : QStringLiteral("the file holds no image"));
    } catch (const TFileError& error) {
        ReportOnce(name, error.Text);
    }
    return {};
}

bool UploadDspFirmware(TAbstractUSBIO& device, const QByteArray& image) {
    if (image.isEmpty() || image.size() > LargestImage) return false;
    for (qsizetype offset = 0; offset < image.size(); offset += ChunkSize) {
        const auto length = std::min(ChunkSize, image.size() - offset);
        QByteArray chunk = image.mid(offset, length);
        const std::span bytes(reinterpret_cast<uint8_t*>(chunk.data()), static_cast<size_t>(length));
        if (device.VendorRequest(LoadChunk, static_cast<uint16_t>(offset), static_cast<uint16_t>(length), false,
                                 bytes) != length)
            return false;
    }
    return device.VendorRequest(StartProgram, 0, 0, false, {}) >= 0;
}
