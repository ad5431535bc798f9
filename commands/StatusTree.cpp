#include "commands/StatusTree.h"

#include "foundation/Errors.h"

namespace {

uint16_t WithBits(uint16_t word, uint16_t bits, bool set) {
    return static_cast<uint16_t>(set ? word | bits : word & ~bits);
}

}  // namespace

void TSCPIRegisters::SetEnable(uint16_t mask) {
    const bool before = Summary();
    FEnable = mask;
    if (Summary() != before) OnSummary(!before);
}

void TSCPIRegisters::SetEvent(uint16_t bits) {
    const bool before = Summary();
    FEvent = bits;
    if (Summary() != before) OnSummary(!before);
}

void TSCPIRegisters::SetCondition(uint16_t bits) {
    const auto risen = static_cast<uint16_t>(bits & ~FCondition);
    const auto fallen = static_cast<uint16_t>(FCondition & ~bits);
    FCondition = bits;
    SetEvent(static_cast<uint16_t>(FEvent | (risen & FPositiveTransition) | (fallen & FNegativeTransition)));
}

TStatusTree::TStatusTree() {
    const auto leadInto = [](TSCPIRegisters& from, TSCPIRegisters& into, int bit) {
        from.OnSummary.Set([&into, bits = static_cast<uint16_t>(1 << bit)](bool summary) {
            into.SetCondition(WithBits(into.Condition(), bits, summary));
        });
    };
    for (int channel = 0; channel < Channels; ++channel) {
        leadInto(LimitChannelRegister(channel), FLimit.All, channel + 1);
        leadInto(RippleLimitChannelRegister(channel), FRippleLimit.All, channel + 1);
    }
    leadInto(FLimit.All, FQuestionable, 10);
    leadInto(FRippleLimit.All, FQuestionable, 9);
    FQuestionable.OnSummary.Set([this](bool summary) { OnStatusBits(0x08, summary); });
    FOperation.OnSummary.Set([this](bool summary) { OnStatusBits(0x80, summary); });
}

TSCPIRegisters& TStatusTree::ChannelRegister(TTest& test, int channel) {
    if (channel < 0 || channel >= Channels) throw TAbortError(201, QStringLiteral("Channel index out of range"));
    return test.OfChannel[static_cast<size_t>(channel)];
}

// The lowest first, so that a change runs up before the registers above it have their turn.
template <class F>
void TStatusTree::ForEach(F work) {
    for (TTest* const test : {&FLimit, &FRippleLimit}) {
        for (TSCPIRegisters& channel : test->OfChannel) work(channel);
        work(test->All);
    }
    work(FQuestionable);
    work(FOperation);
}

void TStatusTree::PresetStatus() {
    ForEach([](TSCPIRegisters& status) {
        status.SetEnable(0);
        status.SetPositiveTransition(0xFFFF);
        status.SetNegativeTransition(0);
    });
}

void TStatusTree::ClearStatus() {
    ForEach([](TSCPIRegisters& status) { status.SetEvent(0); });
}

void TStatusTree::UpdateOperationStatus(bool waitsForTrigger, bool measures) {
    uint16_t condition = WithBits(FOperation.Condition(), 0x20, waitsForTrigger);
    condition = WithBits(condition, 0x10, measures);
    FOperation.SetCondition(condition);
    OnStateChange();
}

void TStatusTree::UpdateLimitStatus(std::span<const uint16_t> limitFailures, std::span<const uint16_t> rippleFailures) {
    for (size_t channel = 0; channel < Channels; ++channel) {
        FLimit.OfChannel[channel].SetCondition(channel < limitFailures.size() ? limitFailures[channel] : 0);
        FRippleLimit.OfChannel[channel].SetCondition(channel < rippleFailures.size() ? rippleFailures[channel] : 0);
    }
    OnSweepComplete();
}
