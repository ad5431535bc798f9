#include "sweep/CommandFrames.h"

#include <algorithm>

#include "foundation/TextConversions.h"
#include "instrument/Instrument.h"
#include "sweep/ScannerModule.h"

uint16_t IfBandwidthCode(int hz) noexcept {
    if (hz <= 0) return 0;
    if (hz < 10) return static_cast<uint16_t>(0xFF00 | hz * 10);
    int exponent = 0;
    int unit = 1;
    while (hz / unit >= 100) {
        unit *= 10;
        ++exponent;
    }
    return static_cast<uint16_t>(exponent << 8 | (hz / unit + (hz % unit * 2LL >= unit)));
}

// A whole number of ticks must not lose one because its quotient lies just below.
constexpr double TickRounding = 1e-6;

uint32_t DelayTicks(double ms) noexcept {
    return std::min(ToUInt32(ms / 0.005 + TickRounding), 0xFFFFu);
}

uint32_t FineDelayTicks(double ms) noexcept {
    return ToUInt32(ms / 0.0001 + TickRounding);
}

void TScanner::SendCommand(const TCmdRequest& frame) {
    if (FConnected) FLink->SendCommands({&frame, 1});
}

namespace {

TCmdRequest Command(uint16_t opcode, int argument = 0) {
    TCmdRequest frame;
    frame.SetWord(0, opcode);
    frame.SetByte(2, argument);
    return frame;
}

// A time in the unit of the trigger frames, 100 ns.
uint32_t TriggerTicks(double seconds) {
    return static_cast<uint32_t>(RoundToInt(seconds * 1e7));
}

}  // namespace

void TScanner::SendTriggerArm() {
    TCmdRequest frame = Command(FrameCode::TriggerArm, FTriggerEvent);
    frame.SetByte(3, FTriggerPolarity);
    frame.SetByte(4, FTriggerPosition);
    frame.SetU32(6, TriggerTicks(FTriggerDelay));
    SendCommand(frame);
}

void TScanner::SendRfOutput(bool on) {
    SendCommand(Command(FrameCode::RfOutput, on));
}

void TScanner::SendOverloadDetect(bool on) {
    SendCommand(Command(FrameCode::OverloadDetect, on));
}

void TScanner::SendSynthesizerRegister(uint32_t word) {
    TCmdRequest frame = Command(FrameCode::SynthesizerRegister);
    frame.SetU32(2, word);
    SendCommand(frame);
}

void TScanner::SendReferenceSource() {
    SendCommand(Command(FrameCode::ReferenceSource, ForceInternalTrigger() ? 0 : FReferenceSource));
}

void TScanner::SendTriggerOutput() {
    if (!FModule.Instrument.Device.Facts().TriggerOutput) return;
    TCmdRequest frame = Command(FrameCode::TriggerOutput);
    // The frame holds the settings twice.
    for (const int first : {2, 10}) {
        frame.SetByte(first, FTriggerOutEnable);
        frame.SetByte(first + 1, FTriggerOutPolarity);
        frame.SetByte(first + 2, static_cast<int>(FTriggerOutPosition));
        frame.SetU32(first + 4, TriggerTicks(GetTriggerOutPulseWidth()));
    }
    SendCommand(frame);
}

void TScanner::SendTriggerOutputPulse(bool first, bool second) {
    if (!FModule.Instrument.Device.Facts().LimitOutput || FTriggerOutPosition != TTriggerOutFunction::PLIM) return;
    SendCommand(Command(FrameCode::TriggerOutputPulse, (first ? 1 : 0) | (second ? 2 : 0)));
}
