#pragma once

#include <QFrame>
#include <QLabel>
#include <QString>
#include <QTimer>
#include <chrono>

#include "controls/Border.h"

class TGauge;
struct TMainModule;

// One field of the status bar: a panel with a text.
class TStatusPanel : public TBorder {
    Q_OBJECT
public:
    TStatusPanel(const QString& name, QWidget* parent);

    void SetText(const QString& text) { FLabel->setText(text); }
    QString Text() const { return FLabel->text(); }

private:
    QLabel* FLabel;
};

// The bottom bar of the main window: what the instrument and the program are doing, and what is wrong with them.
class TStatusBar : public QFrame {
    Q_OBJECT
public:
    TStatusBar(TMainModule& main, QWidget* parent);

    // From the left.
    TStatusPanel* bDataTime;
    TStatusPanel* bPowerCalFail;
    TStatusPanel* bSystemCalFail;
    TStatusPanel* bSystemCorrectionOff;
    TStatusPanel* bCorrectionOff;
    TStatusPanel* bSyncFail;
    TStatusPanel* bOverload;
    TStatusPanel* bRFOff;
    TStatusPanel* bPowerMeter;
    TStatusPanel* bECalState;
    TStatusPanel* bEEPROM;
    // Towards the right edge.
    TStatusPanel* bSweepTime;
    TStatusPanel* bUpdateOff;
    TStatusPanel* bRefOffset;
    TStatusPanel* bTriggerMode;
    TStatusPanel* bReady;
    TStatusPanel* bSerial;
    TStatusPanel* bTemperature;

    // Texts are English; the panel shows them in the user's language. A warning stands out.
    void ShowPanel(TStatusPanel& panel, const QString& text, bool warning);
    void HidePanel(TStatusPanel& panel);
    // The same, but the panel goes by itself: two seconds after the first of several calls.
    void ShowForAWhile(TStatusPanel& panel, const QString& text);

    // The progress of a long operation; an empty title hides it.
    void ShowProgress(const QString& title, int position, int maximum);
    // The state of the automatic calibration module. A warning goes after ten seconds, an empty text at once.
    void ShowECalState(bool warning, const QString& text);
    void ShowSweepTime(double seconds);
    void ShowTemperature();

    // Starts the clock, which also moves the busy indicator and reads the temperature.
    void StartClock();
    void StopClock();

private:
    class TActivity;

    void OnClockTimer();

    TMainModule& FMain;
    TActivity* FActivity;
    TBorder* bCalibration;
    QLabel* lbInfo;
    TGauge* ProgressBar;
    QTimer ClockTimer;
    QTimer OverloadDisplayTimeout;
    QTimer ECalBanner;
    bool TemperatureCelsius = true;
};
