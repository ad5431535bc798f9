#pragma once

#include <QFrame>
#include <QString>
#include <QTimer>
#include <chrono>
#include <vector>

#include "controls/Border.h"
#include "foundation/Slot.h"

class QLabel;
class TGauge;
struct TMainModule;

// One field of the status bar: a panel with a text, shown while it has one.
class TStatusPanel : public TBorder {
    Q_OBJECT
public:
    TStatusPanel(const QString& name, QWidget* parent);

    QString Text() const;
    TSlot<> OnClick;

protected:
    void mousePressEvent(QMouseEvent* event) override;

private:
    friend class TStatusBar;

    QLabel* FLabel;
    QTimer FHideTimer;
    bool FShown = false;
    int FWidest = 0;  // a text that changes must not push its neighbours to and fro
};

// The bottom bar of the main window: what the instrument and the program are doing, and what is wrong with them. In a
// window too narrow for all of it, warnings and the state of the instrument stay longest.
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
    TStatusPanel* bObstacle;  // why an attached analyzer cannot be used
    TStatusPanel* bOverload;
    TStatusPanel* bPowerTrip;  // why the RF output is off
    TStatusPanel* bRFOff;
    TStatusPanel* bPowerMeter;
    TStatusPanel* bDemoStandard;  // that none was measured
    TStatusPanel* bECalState;
    TStatusPanel* bEEPROM;
    // Up to the right edge.
    TStatusPanel* bSweepTime;
    TStatusPanel* bUpdateOff;
    TStatusPanel* bRefOffset;
    TStatusPanel* bTriggerMode;
    TStatusPanel* bReady;
    TStatusPanel* bSerial;
    TStatusPanel* bTemperature;

    // `text` is in the user's language. A warning stands out.
    void ShowPanel(TStatusPanel& panel, const QString& text, bool warning = false);
    // A warning that goes by itself. To call it again meanwhile changes the text, not the end.
    void ShowForAWhile(TStatusPanel& panel, const QString& text, std::chrono::milliseconds time);
    void HidePanel(TStatusPanel& panel);

    // The progress of a long operation; an empty title hides it.
    void ShowProgress(const QString& title, int position, int maximum);
    // The state of the automatic calibration module. A warning goes after ten seconds; an empty text hides the panel.
    void ShowECalState(bool warning, const QString& text);
    void ShowSweepTime(double seconds);
    void ShowTemperature();

    // Starts the clock, which also moves the busy indicator and reads the temperature.
    void StartClock();

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;

protected:
    bool event(QEvent* event) override;
    void changeEvent(QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    class TActivity;

    TStatusPanel* AddPanel(const QString& name, std::vector<TStatusPanel*>& side);
    void OnClockTimer();
    void Arrange();

    TMainModule& FMain;
    TActivity* FActivity;
    TStatusPanel* bCalibration;
    TGauge* ProgressBar;
    std::vector<TStatusPanel*> FLeft;
    std::vector<TStatusPanel*> FRight;
    QTimer FClockTimer;
    bool FTemperatureCelsius = true;
};
