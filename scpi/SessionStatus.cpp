#include "foundation/RemoteErrors.h"
#include "program/Program.h"
#include "scpi/Session.h"
#include "sweep/ScannerModule.h"

void TDeviceFunctions::SetStatusByte(uint8_t bits) {
    constexpr uint8_t master = 0x40;
    const bool requests = (bits & FServiceRequestEnable & ~master) != 0;
    FStatusByte = static_cast<uint8_t>((bits & ~master) | (requests ? master : 0));
}

void TDeviceFunctions::SetServiceRequestEnable(uint8_t mask) {
    FServiceRequestEnable = mask & 0xBF;
    SetStatusByte(FStatusByte);
}

void TDeviceFunctions::SetEventStatusRegister(uint8_t bits) {
    FEventStatusRegister = bits;
    SetStatusByteBits(0x20, (FEventStatusRegister & FEventStatusEnable) != 0);
}

void TDeviceFunctions::SetEventStatusEnable(uint8_t mask) {
    FEventStatusEnable = mask;
    SetStatusByteBits(0x20, (FEventStatusRegister & FEventStatusEnable) != 0);
}

void TDeviceFunctions::ReportCompletion() {
    FOperationCompleteArmed = FOperationPending;
    SetEventStatusRegister(
        static_cast<uint8_t>(FOperationPending ? FEventStatusRegister & ~1 : FEventStatusRegister | 1));
}

void TDeviceFunctions::CompletePendingOperation() {
    if (!std::exchange(FOperationPending, false)) return;
    if (FOperationCompleteArmed) ReportCompletion();
    NotifyChange();
}

void TDeviceFunctions::InterruptPendingOperation() {
    if (!FOperationPending) return;
    QueueError(RemoteErrors::SweepInterrupted);
    CompletePendingOperation();
}

void TDeviceFunctions::OnScannerStateChange() {
    const TScanner& scanner = Program.ScannerModule.Scanner;
    if (!FOperationPending || scanner.State() != TScannerState::Hold) return;
    // The end of a sweep completes the operation before the event loop turns again. If it has not, somebody has stopped
    // the sweep, and no other one may ever come.
    CallOnMain([self = weak_from_this(), &scanner] {
        const auto session = self.lock();
        if (session && scanner.State() == TScannerState::Hold) session->InterruptPendingOperation();
    });
}
