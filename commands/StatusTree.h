#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "foundation/Event.h"
#include "foundation/Slot.h"

class TChannels;

// One status register: a condition, the changes of it that were latched, and a summary of those that are enabled.
class TSCPIRegisters {
public:
    uint16_t Enable() const noexcept { return FEnable; }
    uint16_t Event() const noexcept { return FEvent; }
    uint16_t PositiveTransition() const noexcept { return FPositiveTransition; }
    uint16_t NegativeTransition() const noexcept { return FNegativeTransition; }
    uint16_t Condition() const noexcept { return FCondition; }
    bool Summary() const noexcept { return (FEnable & FEvent) != 0; }

    void SetEnable(uint16_t mask);
    void SetEvent(uint16_t bits);
    // The changes of the condition to be latched: from 0 to 1, and from 1 to 0.
    void SetPositiveTransition(uint16_t mask) noexcept { FPositiveTransition = mask; }
    void SetNegativeTransition(uint16_t mask) noexcept { FNegativeTransition = mask; }
    void SetCondition(uint16_t bits);

    TSlot<bool> OnSummary;  // the summary changed

private:
    uint16_t FEnable = 0;
    uint16_t FEvent = 0;
    uint16_t FPositiveTransition = 0xFFFF;
    uint16_t FNegativeTransition = 0;
    uint16_t FCondition = 0;
};

// The status registers of the instrument, shared by all remote clients: what the sweep is doing, and which limit tests
// failed. Summaries of the channels lead into those of the tests, these into the questionable register, and the two
// top ones into the status byte of every client.
class TStatusTree {
public:
    static constexpr int Channels = 14;

    TStatusTree();
    // Follows the sweep and the tests of these channels.
    explicit TStatusTree(const TChannels& channels);
    TStatusTree(const TStatusTree&) = delete;
    TStatusTree& operator=(const TStatusTree&) = delete;

    TSCPIRegisters& OperationRegister() noexcept { return FOperation; }
    TSCPIRegisters& QuestionableRegister() noexcept { return FQuestionable; }
    TSCPIRegisters& QuestionableLimitRegister() noexcept { return FLimit.All; }
    TSCPIRegisters& QuestionableRippleLimitRegister() noexcept { return FRippleLimit.All; }
    // Of channel 0 to 13; throws TAbortError 201 for others.
    TSCPIRegisters& LimitChannelRegister(int channel) { return ChannelRegister(FLimit, channel); }
    TSCPIRegisters& RippleLimitChannelRegister(int channel) { return ChannelRegister(FRippleLimit, channel); }

    void PresetStatus();  // masks and filters; events and conditions stay
    void ClearStatus();   // events

    // What the sweep tells.
    void UpdateOperationStatus(bool waitsForTrigger, bool measures);
    // At the end of a sweep: for each channel a word in which bit n is set while trace n, from 1, fails its test.
    // Channels beyond the words pass.
    void UpdateLimitStatus(std::span<const uint16_t> limitFailures, std::span<const uint16_t> rippleFailures);

    // What the top registers add to every client's status byte.
    uint8_t StatusBits() const noexcept;
    TEvent<uint8_t, bool> OnStatusBits;  // some of them are to be set or cleared

private:
    struct TTest {
        TSCPIRegisters All;
        std::array<TSCPIRegisters, Channels> OfChannel;
    };

    static TSCPIRegisters& ChannelRegister(TTest& test, int channel);
    template <class F>
    void ForEach(F work);

    TSCPIRegisters FOperation;
    TSCPIRegisters FQuestionable;
    TTest FLimit;
    TTest FRippleLimit;
    TListeners FListeners;
};
