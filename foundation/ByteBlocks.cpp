#include "foundation/ByteBlocks.h"

#include <zlib.h>

uint32_t Crc32(QByteArrayView block) noexcept {
    return static_cast<uint32_t>(
        crc32_z(0, reinterpret_cast<const Bytef*>(block.data()), static_cast<z_size_t>(block.size())));
}
