#pragma once

#include <QMainWindow>
#include <QTimer>
#include <array>

#include "controls/KeyTables.h"
#include "program/ProgramWindow.h"
#include "traces/Channels.h"

class QKeyEvent;
class QSplitter;
class QStackedWidget;
class TChannelWindow;
class TStatusBar;
struct TMainModule;

// The main window: channel windows, soft keys at the right edge, tables below the channels, status bar.
class TMainFrm : public QMainWindow, public TProgramWindow {
    Q_OBJECT
public:
    explicit TMainFrm(TMainModule& main);
    ~TMainFrm() override;

    // Areas. The menu bar is menuBar().
    QWidget* pnLeftFrame;    // all but the soft keys
    QWidget* plGraphArea;    // the channel windows
    QStackedWidget* Cellar;  // the table frames of the menus
    QWidget* SoftKeyBar;     // the bars of soft keys
    TStatusBar* BottomBar;

    // The menus: bars and keys by name.
    TKeyTables Keys;

    // Once the whole set is there.
    void CreateMenus();
    // Shows the window, unless the program runs hidden; channels, state and analyzer follow in the event loop.
    void Start();
    void CreateChannelWindows();

    TChannelWindow* ChannelWindow(int i) const noexcept;  // null outside 0..8, and until they are made

    // Shows this child of Cellar below the channels, alone; hides them all.
    void ShowTable(QWidget& frame);
    void HideTable();
    void ResetTableHeight();

    void SetRemoteState(TRemoteState state) override;

    // Presses a key of the bar in view: 0 its top key, 1..11 what stands at that place.
    void PressSoftKey(int n);
    // Keyboard input goes to the soft keys again.
    void FocusSoftKeyBar();

    void ShowMainWindow() override;
    void HideMainWindow() override;
    bool Tell(const QString& caption, const QString& text) override;
    void SaveScreenImage(const QString& name) override;
    QCoro::Task<> PrintScreenImage() override;
    QSize PictureSize() override;
    void SetPictureSize(QSize size) override;

    // Takes the display settings over: fonts, menu bar, full screen.
    void ApplyDisplaySettings();
    // The place of the window when it does not fill the screen, to and from the display settings.
    void KeepBounds();
    void RestoreBounds();
    // Model, version, demo mode and wanted analyzer in the title.
    void UpdateCaption();

    // What procedures ask and tell.
    QCoro::Task<bool> Ask(QString caption, QString text) override;
    QCoro::Task<> Show(QString caption, QString text, TMessageKind kind) override;
    void LockInput(bool locked) override { setEnabled(!locked); }

protected:
    void closeEvent(QCloseEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    void SetFullScreen(bool on);
    void CheckBounds();

    // MainFrmKeyboard.cpp
    bool FormKeyDown(const QKeyEvent& event);

    // ChannelArea.cpp
    void OnGraphAreaResize();
    void MarkActiveChannel();
    void OnChannelMouseDown(int channel);
    void OnChannelDblClick(int channel);

    TMainModule& FMain;
    QSplitter* CellarSplitter;
    std::array<TChannelWindow*, MaxChannelCount> FChannelWindows{};
    TListeners FListeners;
    TRemoteState FRemoteState = TRemoteState::Local;
    bool FFullScreen = false;  // as wanted; without a window manager Qt does not know
    QTimer FBoundsTimer;       // after a change of it
};
