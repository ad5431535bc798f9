#pragma once

#include <QByteArray>
#include <QCoroTask>
#include <cstdint>

#include "calibration/PowerModule.h"

struct TScannerModule;

// Instrument memory with the checksum behind it. `Next` is the address that the reading reached, good or not.
struct TCheckedBlock {
    bool Good = false;
    QByteArray Data;
    uint32_t Next = 0;
};

// The memory of the connected instrument, with its factory data and its identity.
class TInstrumentMemory : public TReadableMemory {
public:
    explicit TInstrumentMemory(TScannerModule& module) noexcept : FModule(module) {}

    // What came, which may be less than asked for, though an answer that is short is asked for again; nothing while not
    // connected.
    QCoro::Task<QByteArray> ReadDeviceMemory(uint32_t address, int count) override;
    QCoro::Task<TCheckedBlock> ReadDeviceMemoryChecked(uint32_t address, int count);

    // For TKeptMemory only, which keeps what is lost here. False unless all of it was sent. What has arrived only
    // reading it back can tell.
    QCoro::Task<bool> WriteDeviceMemory(uint32_t address, QByteArray data);

    // Steps of the start-up: into TDevice.
    QCoro::Task<> ReadSerialNumber();
    QCoro::Task<> ReadUsbIdentity();

private:
    TScannerModule& FModule;
};
