#pragma once

#include <QByteArray>
#include <QByteArrayView>
#include <array>
#include <cstdint>
#include <optional>

#include "foundation/ComplexMaths.h"

class TCalibr;
struct TFactoryData;
struct TModelFacts;

// The factory data as they lie in the memory of an instrument, from TModelFacts::SerialAddress on: a header, the error
// terms, the power table, and a checksum of it all.

// Addresses are those of the instrument's memory.
struct TFlashHeader {
    uint32_t SerialNumber = 0;
    // ZM4800 family: how far the synthesizers of this instrument are moved, MHz. Signal up to 600 MHz and above, then
    // heterodyne.
    std::array<double, 4> Shifts{};

    uint32_t TermsAddress = 0, TermsSize = 0;
    uint32_t PowerTableAddress = 0, PowerTableSize = 0;

    // Of the checksum, which is behind the power table.
    uint32_t ChecksumAddress() const noexcept { return PowerTableAddress + PowerTableSize; }
};

// From TModelFacts::HeaderSize bytes. None when they are no header, or when it tells of data that are not where they
// can be.
std::optional<TFlashHeader> ReadFlashHeader(const TModelFacts& facts, QByteArrayView header);

// The header of a whole image, whose checksum is right. Anything may follow it. None when there is no such image.
std::optional<TFlashHeader> FindFlashImage(const TModelFacts& facts, QByteArrayView memory);

// An image without its checksum, which the caller has compared. What is damaged stays as it is in `terms` and `data`.
void ReadFlashImage(const TModelFacts& facts, QByteArrayView image, TCalibr& terms, TFactoryData& data);

// A whole image. `header` gives the serial number and the shifts, `terms` is the block that WriteFactoryCalibration or
// WriteFactoryRecords makes.
QByteArray WriteFlashImage(const TModelFacts& facts, TFlashHeader header, const QByteArray& terms,
                           const TFactoryData& data, double temperature);

// Right behind the checksum an instrument of the QJ family may hold its own factors for the alternative intermediate
// frequency: TFactoryData::AlternativeIfFactors, with a checksum of their own.
constexpr int IfFactorsSize = 73;
std::optional<uint32_t> IfFactorsAddress(const TModelFacts& facts, const TFlashHeader& header);  // none: no place
std::optional<std::array<TComplex, 4>> ReadIfFactors(QByteArrayView block);
QByteArray WriteIfFactors(const std::array<TComplex, 4>& factors);
