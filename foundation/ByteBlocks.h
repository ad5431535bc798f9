#pragma once

#include <QByteArray>
#include <QByteArrayView>
#include <QtEndian>
#include <cstdint>

// Binary blocks in files and in the memory of instruments: numbers side by side, little-endian, whatever the machine.

template <class T>
void AppendNumber(QByteArray& block, T value) {
    char bytes[sizeof(T)];
    qToLittleEndian(value, bytes);
    block.append(bytes, sizeof(T));
}

// The number at `offset`. The caller has checked that the block holds it.
template <class T>
T NumberAt(QByteArrayView block, qsizetype offset) noexcept {
    return qFromLittleEndian<T>(block.data() + offset);
}

// The checksum that such blocks carry: CRC-32 as zlib has it.
uint32_t Crc32(QByteArrayView block) noexcept;
