#include "sweep/InstrumentMemory.h"

#include <algorithm>

#include "foundation/ByteBlocks.h"
#include "instrument/Firmware.h"
#include "instrument/Instrument.h"
#include "instrument/UsbIdentity.h"
#include "sweep/ScannerModule.h"

namespace {

constexpr uint8_t ReadMemoryRequest = 3;
constexpr uint8_t WriteMemoryRequest = 5;
constexpr uint8_t UnlockMemoryRequest = 11;
constexpr int ChunkSize = 1024;

uint16_t LowWord(uint32_t number) noexcept {
    return static_cast<uint16_t>(number);
}
uint16_t HighWord(uint32_t number) noexcept {
    return static_cast<uint16_t>(number >> 16);
}

bool IsLetterOrDigit(char c) noexcept {
    return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}

}  // namespace

QCoro::Task<QByteArray> TInstrumentMemory::ReadDeviceMemory(uint32_t address, int count) {
    constexpr int attempts = 3;
    const int connection = FModule.Scanner.ConnectionNumber();
    const int length = std::clamp(count, 0, 0xFFFF);
    QByteArray data;
    for (int i = 0; i < attempts && FModule.Scanner.StillConnected(connection); ++i) {
        data =
            co_await FModule.Scanner.Link()->VendorRead(ReadMemoryRequest, LowWord(address), HighWord(address), length);
        if (data.size() >= length) break;
    }
    co_return data.left(length);
}

QCoro::Task<bool> TInstrumentMemory::WriteDeviceMemory(uint32_t address, QByteArray data) {
    if (!FModule.Scanner.Connected()) co_return false;
    std::optional<TScannerThreads::TKey> key;
    if (FModule.Instrument.Device.Facts().LockedMemory)
        key = {UnlockMemoryRequest, LowWord(MemoryKey), HighWord(MemoryKey)};
    co_return co_await FModule.Scanner.Link()->VendorWrite(WriteMemoryRequest, LowWord(address), HighWord(address),
                                                           data, key);
}

QCoro::Task<TCheckedBlock> TInstrumentMemory::ReadDeviceMemoryChecked(uint32_t address, int count) {
    TCheckedBlock block{false, {}, address};
    if (!FModule.Scanner.Connected() || count <= 0) co_return block;
    while (block.Data.size() < count) {
        const int chunk = std::min(count - static_cast<int>(block.Data.size()), ChunkSize);
        const QByteArray data = co_await ReadDeviceMemory(block.Next, chunk);
        if (data.size() != chunk) co_return block;
        block.Data += data;
        block.Next += static_cast<uint32_t>(chunk);
    }
    const QByteArray sum = co_await ReadDeviceMemory(block.Next, 4);
    block.Next += 4;
    block.Good = sum.size() == 4 && NumberAt<uint32_t>(sum, 0) == Crc32(block.Data);
    co_return block;
}

QCoro::Task<> TInstrumentMemory::ReadSerialNumber() {
    TDevice& device = FModule.Instrument.Device;
    if (device.DemoMode()) {
        device.ConnectedSerial = device.AnalyzerSerial();
        co_return;
    }
    const int connection = FModule.Scanner.ConnectionNumber();
    const TModelFacts& facts = device.Facts();
    if (facts.HeaderSize > 0) {
        const QByteArray header = co_await ReadDeviceMemory(facts.SerialAddress, facts.HeaderSize);
        if (FModule.Scanner.StillConnected(connection) && header.size() == facts.HeaderSize && header[0] == 0x55)
            device.ConnectedSerial = NumberAt<uint32_t>(header, 1);
        co_return;
    }
    const QByteArray text = co_await ReadDeviceMemory(facts.SerialAddress, 8);
    if (!FModule.Scanner.StillConnected(connection) || text.size() != 8 || !std::ranges::all_of(text, IsLetterOrDigit))
        co_return;
    const auto end = std::ranges::find_if(text, [](char c) { return c < '0' || c > '9'; });
    if (end != text.begin()) device.ConnectedSerial = text.left(end - text.begin()).toUInt();
}

QCoro::Task<> TInstrumentMemory::ReadUsbIdentity() {
    if (!FModule.Scanner.Connected()) co_return;
    TDevice& device = FModule.Instrument.Device;
    const auto apply = [&device](const TUsbIds& ids) {
        device.SetAlternateVendorId(ids.VendorId == AlternateVendorId);
        device.SetProductIdBit15((ids.ProductId & MarkedProductId) != 0);
        device.SetDeviceRelease(ids.Release);
    };
    apply(FModule.Scanner.Link()->DeviceUsbIds());
    if (!device.Facts().StoredIdentity) co_return;

    const int connection = FModule.Scanner.ConnectionNumber();
    const QByteArray block = co_await ReadDeviceMemory(UsbIdentityAddress, UsbIdentitySize);
    const auto stored = ReadUsbIds(block);
    if (FModule.Scanner.StillConnected(connection) && stored) apply(*stored);
}
