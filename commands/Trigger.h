#pragma once

#include <QCoroTask>

class TCaller;
class TRemoteCall;
class TScanner;
enum class TScannerState : int;

// Sweeping and triggering as remote clients ask for it.

// Starts the sweep that waits for a trigger. Throws TAbortError 211 when none does, or when its trigger has to come
// from outside.
void TriggerNow(TScanner& scanner);
// As TriggerNow, but does nothing unless the program's own bus is the source, and nothing when no sweep waits.
void BusTrigger(TScanner& scanner);

// From hold to a single sweep, or from one that somebody was told not to wait for any more, and nobody else waits for.
// False, and nothing has happened, in all other cases. The call lasts until an instrument that needs a trigger from
// outside is ready for it.
bool Initiate(TRemoteCall& call, TScanner& scanner);
void SetContinuous(TScanner& scanner, bool on);
// Begins a continuous sweep anew; ends a single one.
void AbortSweep(TScanner& scanner);

// Lasts until the sweep has ended that is under way, or that begins as soon as the analyzer is ready and no procedure
// has it; or until the caller has left. Throws TAbortError 239 when it is broken off, as its data are partly old ones,
// and when a sweep was asked for that can't begin.
QCoro::Task<> WaitForSweep(TScanner& scanner, const TCaller& caller);
// Lasts until the sweep engine reaches this state, for however short a time; for hold that is WaitForSweep. Ends
// without a connection to the instrument, and when the caller has left.
QCoro::Task<> WaitForState(TScanner& scanner, TScannerState state, const TCaller& caller);
