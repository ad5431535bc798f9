#pragma once

#include <QString>

#include "instrument/Frames.h"

class TFastIni;
struct TScannerModule;

enum class TTriggerSource : int { Int, Ext, Bus, Enc };

// What a sweep waits for. The settings reach the instrument with the next start, so a change begins the sweep anew when
// it matters to it.
class TTriggerInput {
public:
    explicit TTriggerInput(TScannerModule& module) noexcept : FModule(module) {}

    TTriggerSource TriggerSource() const noexcept { return FTriggerSource; }
    int TriggerEvent() const noexcept { return FTriggerEvent; }        // 0 a trigger per sweep, 1 per point
    int TriggerPolarity() const noexcept { return FTriggerPolarity; }  // 0 NEG, 1 POS
    int TriggerPosition() const noexcept { return FTriggerPosition; }  // 0 BSAM, 1 BSET
    double TriggerDelay() const noexcept { return FTriggerDelay; }     // s
    // The instrument waits for a signal that this program does not see.
    bool TriggerOutside() const noexcept {
        return FTriggerSource == TTriggerSource::Ext || FTriggerSource == TTriggerSource::Enc;
    }

    // The emulated analyzer has all of them.
    bool HasSource(TTriggerSource source) const noexcept;
    void SetTriggerSource(TTriggerSource source);
    void SetPointTrigger(int event);
    void SetExtTriggerSlope(int polarity);
    void SetExtTriggerPosition(int position);
    void SetExtTriggerDelay(double seconds);

    // As remote clients name them. Only the beginning of a text counts, in any letter case; an unknown name, and a
    // source that the analyzer doesn't have, throws TAbortError.
    QString GetTriggerSourceName() const;
    QString GetExtTriggerSlopeName() const;
    QString GetExtTriggerPositionName() const;
    void SetTriggerSourceName(const QString& name);
    void SetExtTriggerSlopeName(const QString& name);
    void SetExtTriggerPositionName(const QString& name);

    // Makes the instrument wait for its trigger before the frames that follow.
    TCmdRequest ArmFrame() const noexcept;

    void WriteSettings(TFastIni& ini) const;
    void ReadSettings(const TFastIni& ini);  // without an event or a restart

private:
    void ExternalTriggerChanged();

    TScannerModule& FModule;
    TTriggerSource FTriggerSource = TTriggerSource::Int;
    int FTriggerEvent = 0;
    int FTriggerPolarity = 0;
    int FTriggerPosition = 0;
    double FTriggerDelay = 0;
};
