#include "commands/Trigger.h"

#include "foundation/Errors.h"
#include "sweep/Scanner.h"

void TriggerNow(TScanner& scanner) {
    const auto refuseUnless = [](bool possible, const char16_t* reason) {
        if (!possible) throw TAbortError(211, QString::fromUtf16(reason));
    };
    constexpr auto notWaiting = u"Trigger system is not in the trigger wait state";
    const TTriggerSource source = scanner.TriggerInput.TriggerSource();
    refuseUnless(scanner.State() == TScannerState::Wait, notWaiting);
    refuseUnless(source != TTriggerSource::Ext && source != TTriggerSource::Enc, u"Invalid trigger source");
    scanner.Trigger();
    // The engine may have a reason of its own: no connection, for one.
    refuseUnless(scanner.State() != TScannerState::Wait, notWaiting);
}

void BusTrigger(TScanner& scanner) {
    if (scanner.TriggerInput.TriggerSource() == TTriggerSource::Bus) scanner.Trigger();
}

bool Initiate(TScanner& scanner) {
    if (scanner.TriggerMode() != TTriggerMode::Hold) return false;
    scanner.SetTriggerMode(TTriggerMode::Single);
    return true;
}

void SetContinuous(TScanner& scanner, bool on) {
    scanner.SetTriggerMode(on ? TTriggerMode::Continuous : TTriggerMode::Hold);
}

void AbortSweep(TScanner& scanner) {
    scanner.StopSweep();
    if (scanner.TriggerMode() == TTriggerMode::Continuous)
        scanner.StartSweep(0);
    else
        scanner.SetTriggerMode(TTriggerMode::Hold);
}
