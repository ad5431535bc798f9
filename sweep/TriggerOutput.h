#pragma once

#include <QString>

class TFastIni;
struct TCmdRequest;
struct TScannerModule;

enum class TTriggerOutFunction : int { BSET, BSAM, ASAM, RTRG, ESWP, MEAS, PLIM };

// The pulses that the instrument gives to others. Changes reach it at once.
class TTriggerOutput {
public:
    explicit TTriggerOutput(TScannerModule& module) noexcept : FModule(module) {}

    bool TriggerOutEnable() const noexcept { return FTriggerOutEnable; }
    int TriggerOutPolarity() const noexcept { return FTriggerOutPolarity; }  // 0 NEG, 1 POS
    TTriggerOutFunction TriggerOutPosition() const noexcept { return FTriggerOutPosition; }
    int TriggerOutPort() const noexcept { return FTriggerOutPort; }  // 0, 1: the condition of a manual pulse
    void SetTriggerOutEnabled(bool on);
    void SetTriggerOutPolarity(int polarity);
    void SetTriggerOutFunction(TTriggerOutFunction function);
    void SetTriggerOutPort(int port);
    double GetTriggerOutPulseWidth() const noexcept;  // s, of the present function
    void SetTriggerOutPulseWidth(double seconds);

    // As remote clients name them, like those of TTriggerInput.
    QString GetTriggerOutFunctionName() const;
    QString GetTriggerOutPolarityName() const;
    void SetTriggerOutFunctionName(const QString& name);
    void SetTriggerOutPolarityName(const QString& name);

    // Nothing happens on models without the output.
    void SendTriggerOutput();
    // With the function PLIM on models that have it: a pulse for each output condition.
    void SendTriggerOutputPulse(bool first, bool second);

    void WriteSettings(TFastIni& ini) const;
    void ReadSettings(const TFastIni& ini);  // and sends them

private:
    void SendAtOnce(const TCmdRequest& frame);
    void TriggerOutputChanged();

    TScannerModule& FModule;
    bool FTriggerOutEnable = false;
    int FTriggerOutPolarity = 0;
    TTriggerOutFunction FTriggerOutPosition = TTriggerOutFunction::BSET;
    int FTriggerOutPort = 0;
    double FTriggerOutPulseWidth = 1e-6;
    double FPlimDuration = 1e-3;
};
