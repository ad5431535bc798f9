#pragma once

#include <QMainWindow>
#include <QRect>
#include <array>

#include "controls/KeyTables.h"
#include "traces/Channels.h"

class QMenuBar;
class QSplitter;
class TChannelWindow;
class TStatusBar;
class TVxlButtonBar;
struct TMainModule;

// Who works the instrument: the person at the screen, a remote client, or a client that has locked the screen.
enum class TRemoteState : int { Local, Remote, Locked };

// The main window: channel windows, soft keys at the right edge, tables below the channels, status bar.
class TMainFrm : public QMainWindow {
    Q_OBJECT
public:
    explicit TMainFrm(TMainModule& main);
    ~TMainFrm() override;

    QMenuBar* MenuBar;
    QWidget* pnLeftFrame;  // all but the soft keys
    QWidget* plGraphArea;  // the channel windows
    QWidget* Cellar;       // the table frames of the menus are its children
    QWidget* SoftKeyBar;   // the bars of soft keys
    TStatusBar* BottomBar;

    // The menus: bars and keys by name.
    TKeyTables Keys;

    TChannelWindow* ChannelWindow(int i) const noexcept;  // null outside 0..8 and before the second stage of the start

    // Shows this child of Cellar below the channels, alone; hides it.
    void ShowTable(QWidget& frame);
    void HideTable();

    TRemoteState RemoteState() const noexcept { return FRemoteState; }
    void SetRemoteState(TRemoteState state);

    // Presses a key of the bar in view: 0 its top key, 1..11 what stands at that place.
    void PressSoftKey(int n);
    // Keyboard input goes to the soft keys again.
    void FocusSoftKeyBar();

    // For remote clients that show and hide the program.
    void ShowMainWindow();
    void HideMainWindow();

    void SetDisableFrequencyLabel(bool on);
    void SetFixedGrid(bool on);

protected:
    void closeEvent(QCloseEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    friend class TProgramRun;

    void CreateChannelWindows();
    void OnGraphAreaResize();
    void OnChannelMouseDown(int channel);
    void OnChannelDblClick(int channel);

    TMainModule& FMain;
    QSplitter* CellarSplitter;
    std::array<TChannelWindow*, MaxChannelCount> FChannelWindows{};
    TRemoteState FRemoteState = TRemoteState::Local;
};

// Where the windows of a layout (0..9) stand in the area, row by row; empty ones are not shown.
std::array<QRect, MaxChannelCount> LayoutChannelWindows(int layout, QRect area);
