#pragma once

#include <QByteArray>
#include <QCoroTask>
#include <cstdint>
#include <memory>

#include "model/CalRange.h"

struct TInstrument;
struct TPowerData;

// What the source is set to for a power: a step of its attenuator and a code of its level DAC.
struct TLevelSetting {
    int Level = 10;
    int DacCode = 1024;

    bool operator==(const TLevelSetting&) const = default;
};

// Where the calibration lies. The sweep engine reads it from the instrument.
class TReadableMemory {
public:
    virtual ~TReadableMemory() = default;
    // What comes may be short.
    virtual QCoro::Task<QByteArray> ReadDeviceMemory(uint32_t address, int count) = 0;
};

// The factory power and system calibration that analyzers of the 6207 family keep in their own memory. Until it has
// been read every answer is neutral, and so it stays when data are missing or damaged. Frequencies in MHz, powers in
// dBm.
//
// Port 1 is the source of all measurements. Data of port 2, which the memory may hold as well, are not read.
class TPowerModule {
public:
    explicit TPowerModule(const TInstrument& instrument) noexcept;
    ~TPowerModule();

    // Both calibrations anew. Throws TAbortError when they are not for this instrument: it works without them then.
    QCoro::Task<> Load(TReadableMemory& memory);

    bool PowerCalFailed() const noexcept;
    bool ReceiverCalFailed() const noexcept;

    // Error terms of the instrument itself; null without system calibration.
    const std::shared_ptr<const TCalRange>& ErrorTerms() const noexcept { return FErrorTerms; }
    // The linear factor from what a receiver shows to the power at its port.
    double GetReceiverCorrection(double f) const noexcept;

    TLevelSetting LevelForPower(double power, double f) const noexcept;
    // The two parts of a setting as the command frames carry them.
    uint16_t AttenuatorCode(int level) const noexcept;
    static uint16_t DacCode(int code) noexcept;

private:
    const TInstrument& FInstrument;
    int FAttenuatorType;  // counts without a calibration, too
    std::unique_ptr<const TPowerData> FPower;
    std::shared_ptr<const TCalRange> FErrorTerms;
};
