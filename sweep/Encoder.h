#pragma once

#include <QCoroTask>
#include <cstdint>

struct TScannerModule;

// The position encoder at the instrument: it counts pulses and lets the instrument measure at some of them. Without
// one, and while not connected, nothing happens.
class TEncoder {
public:
    explicit TEncoder(TScannerModule& module) noexcept : FModule(module) {}

    // The first pulse that triggers, and the distance to the next ones.
    int EncoderStart() const noexcept { return FStart; }
    int EncoderStep() const noexcept { return FStep; }
    QCoro::Task<> SetEncoderStart(int16_t pulse);
    QCoro::Task<> SetEncoderStep(int16_t pulses);

    // From here on the pulses count anew.
    QCoro::Task<> ResetEncoder();
    // The pulses so far. While they cannot be read, those of the last time.
    QCoro::Task<int> ReadEncoderCounter();
    // -1 without an encoder.
    QCoro::Task<int> ReadEncoderVersion();

    // Step of the start-up: an instrument that was off has forgotten the settings.
    QCoro::Task<> SendEncoderSettings();

private:
    bool Exists() const noexcept;
    QCoro::Task<> Send(uint16_t command, int16_t value);
    QCoro::Task<> Set(int16_t TEncoder::*setting, uint16_t command, int16_t value);

    TScannerModule& FModule;
    int16_t FStart = 1;
    int16_t FStep = 1;
    int16_t FCounter = 0;
};
