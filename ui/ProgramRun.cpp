#include "ui/ProgramRun.h"

#include <QApplication>
#include <QFile>
#include <QTimer>
#include <chrono>
#include <cstdio>
#include <thread>

#include "calibration/procedures/Procedures.h"
#include "foundation/Errors.h"
#include "foundation/Files.h"
#include "foundation/ProgramServices.h"
#include "foundation/StartOptions.h"
#include "foundation/Translate.h"
#include "foundation/Waits.h"
#include "instrument/Instrument.h"
#include "model/CalKits.h"
#include "sweep/ScannerModule.h"
#include "traces/Channels.h"
#include "traces/Measurement.h"
#include "ui/MainModule.h"
#include "ui/MessageBoxes.h"
#include "ui/RemoteServer.h"
#include "ui/StatusBar.h"

using namespace std::chrono_literals;

namespace {

// Between the stages of the start the window is painted and takes its first events.
constexpr auto StageDelay = 10ms;

QString LastState() {
    return DataFolder(u"State") + QStringLiteral("Last.cfg");
}

// Reflection and transmission of the emulated device, both in view.
void ShowFilter(TMeasureList& traces) {
    traces.AddTrace(TMeasMode::S21, 0, 0, TTraceFormat::MLOG);
    for (int i = 0; i < traces.Count(); ++i) traces.GetItem(i)->SetRefPosition(1);
}

void PrintHowToConnect(const TRemoteServer& server) {
    const TStartOptions& options = StartOptions();
    if (options.HiddenMode) std::printf("PELDO runs without a window.\n");
    if (server.Enabled())
        std::printf("SCPI clients connect to port %d.\n", server.SocketPort());
    else if (options.EnableSocketRequested && !options.DisableSocketRequested)
        std::printf("There is no remote access: port %d is taken.\n", server.SocketPort());
    else if (options.HiddenMode)
        std::printf("No remote access is on. Start it with EnableSocket:5025.\n");
    std::fflush(stdout);
}

}  // namespace

// ---- Start

void TProgramRun::Start() {
    GuardedEvent([this] { FDemo.Load(); });
    GuardedEvent([this] { FMain.FileKinds.LoadSavedPaths(); });
    GuardedEvent([this] {
        TMainFrm& window = FMain.MainFrm;
        window.RestoreBounds();
        window.ApplyDisplaySettings();
        if (StartOptions().HiddenMode) {
            // Clients take pictures of it all the same, and there may be no real screen to measure it by.
            window.resize(window.size().expandedTo(QSize(1280, 800)));
            return;
        }
        ShowErrors(window);
        window.ShowMainWindow();
        window.FocusSoftKeyBar();
    });
    QTimer::singleShot(StageDelay, &FMain.MainFrm, [this] { DelayCreateView(); });
}

void TProgramRun::DelayCreateView() {
    GuardedEvent([this] { FMain.MainFrm.CreateChannelWindows(); });
    ConnectEvents();
    GuardedEvent([this] {
        if (FMain.Instrument.Device.AutoSave && QFile::exists(LastState())) FMain.StateFiles.ReadState(LastState());
    });
    FStateLoaded = true;
    GuardedEvent([this] {
        FMain.InstrumentStatus.OnScannerNotReady();
        FMain.KeyRefresh.UpdateAllKeys();
    });
    QTimer::singleShot(StageDelay, &FMain.MainFrm, [this] { StartTask(Connect()); });
}

QCoro::Task<> TProgramRun::Connect() {
    FMain.MainFrm.BottomBar->StartClock();
    // The analyzer is ready when it can measure: without the tables there is no frequency that it could be set to.
    const QCoro::Task<> tables = FMain.Instrument.SyntZM4800.BuildTables();
    const bool demo = co_await FDemo.Decide();
    if (demo) FMain.KeyRefresh.UpdateSystemKeys();
    if (demo && !FMain.Instrument.Device.AutoSave) ShowFilter(FMain.Channels.ActiveTraceList());
    // Remote clients find the traces as they stay.
    LoadServer();
    co_await tables;
    FMain.ScannerModule.Scanner.Connect();
}

void TProgramRun::LoadServer() {
    if (!FMain.RemoteServer) return;
    FServerLoaded = true;
    GuardedEvent([this] { FMain.RemoteServer->LoadSettings(); });
    PrintHowToConnect(*FMain.RemoteServer);
}

// ---- Events of the folders below

void TProgramRun::ConnectEvents() {
    TScanner& scanner = FMain.ScannerModule.Scanner;
    TInstrumentStatus& status = FMain.InstrumentStatus;
    TKeyRefresh& refresh = FMain.KeyRefresh;
    FListeners += scanner.OnReady.Listen([&status] { status.OnScannerReady(); });
    FListeners += scanner.OnNotReady.Listen([&status] { status.OnScannerNotReady(); });
    FListeners += scanner.OnLoading.Listen([&status] { status.OnScannerLoading(); });
    FListeners += scanner.OnSweepDone.Listen([&status] { status.OnScannerSweepDone(); });
    FListeners += scanner.OnOverload.Listen([&status] { status.OnOverload(); });
    FListeners += scanner.OnChange.Listen([&refresh] { refresh.RequestScannerRefresh(); });
    FListeners += scanner.OnNewHardware.Listen([this] { OnNewHardware(); });

    TSweepWait& wait = FMain.ScannerModule.Wait;
    FListeners += wait.OnProgress.Listen([this](const QString& title, int position, int maximum) {
        FMain.MainFrm.BottomBar->ShowProgress(title, position, maximum);
    });
    FListeners += wait.OnCancelled.Listen([] { QApplication::beep(); });

    for (int i = 0; i < MaxChannelCount; ++i) {
        TRangeView& view = *FMain.Channels.ChannelView(i);
        FListeners += view.Range().OnChange.Listen([&refresh, &view] {
            refresh.RequestRangeRefresh();
            view.RequestRedraw();  // the strip under the chart shows the stimulus, also while no sweep runs
        });
        FListeners += view.OnChange.Listen([&refresh] { refresh.RequestViewRefresh(); });
        FListeners += view.OnCalibrationChange.Listen([&refresh] { refresh.UpdateCalStandardKeys(); });
    }
    refresh.AddScannerSection(7, [&status] { status.ShowSettings(); });
    FListeners += FMain.Instrument.SyntZM4800.OnChange.Listen([&status, &refresh] {
        status.ShowSettings();
        refresh.OnSynthZM4800Change();
    });
    FListeners += FMain.Procedures.Calibrator.OnChange.Listen([&status, &refresh] {
        status.ShowSettings();
        refresh.UpdateCalStandardKeys();
    });
    FListeners += FMain.CalKitsModule.OnChange.Listen([&refresh] { refresh.UpdateCalKitKeys(); });
    FListeners += FMain.StateFiles.OnChange.Listen([&refresh] { refresh.UpdateSystemKeys(); });
    FListeners += FMain.ViewProperties.OnChange.Listen([this] {
        FMain.MainFrm.ApplyDisplaySettings();
        FMain.InstrumentStatus.ShowSettings();
        FMain.KeyRefresh.UpdateDisplayKeys();
    });
    if (FMain.RemoteServer) FListeners += FMain.RemoteServer->OnChange.Listen([&refresh] { refresh.UpdateGpibKeys(); });
}

void TProgramRun::DisconnectEvents() {
    FListeners.End();
}

// ---- End

void TProgramRun::ExitProgram() {
    QCoreApplication::exit();
}

void TProgramRun::FinalizeMainWindow() {
    if (std::exchange(FFinalized, true)) return;
    TScanner& scanner = FMain.ScannerModule.Scanner;
    TDevice& device = FMain.Instrument.Device;
    const bool connected = scanner.Connected();

    // Whoever ends the program sees it go at once.
    GuardedEvent([&] {
        FMain.MainFrm.KeepBounds();
        FMain.MainFrm.hide();
    });
    SetErrorReporter({});
    if (FServerLoaded) GuardedEvent([&] { FMain.RemoteServer->Suspend(); });
    GuardedEvent([&] {
        if (device.Facts().Standby)
            StartTask(scanner.SetStandby(true));
        else
            scanner.AbortSweep();
    });
    EndAllWaits();
    // The instrument takes its last commands.
    if (connected) std::this_thread::sleep_for(100ms);
    DisconnectEvents();

    GuardedEvent([&] {
        if (device.ModelChanged())
            QFile::remove(LastState());
        else if (device.AutoSave && FStateLoaded)
            FMain.StateFiles.WriteState(LastState());
    });
    GuardedEvent([&] { FMain.FileKinds.SaveSavedPaths(); });
    GuardedEvent([&] { FMain.Cables.SaveCables(); });
    FMain.CalKitsModule.SaveKits();
    if (FServerLoaded) GuardedEvent([&] { FMain.RemoteServer->SaveSettings(); });
    GuardedEvent([&] { FMain.ViewProperties.Save(); });
    GuardedEvent([&] { FDemo.Save(); });
    GuardedEvent([&] { device.SaveSettings(); });
    GuardedEvent([&] { scanner.CloseLink(); });
}

// ---- New start

bool TProgramRun::RestartProgramFor(const std::function<void()>& change) {
    if (!RestartProgram()) return false;
    // From here on the new program waits for the end of this one, which saves what is changed now.
    GuardedEvent(change);
    ExitProgram();
    return true;
}

void TProgramRun::OnNewHardware() {
    // The message waits for the user, and the link that reports must not wait with it.
    CallOnMain([this] { RestartForHardware(); });
}

void TProgramRun::RestartForHardware() {
    const bool silent = StartOptions().RestartMessageOff;
    if (!silent) {
        const int answer = AskUser({.Text = TranslateText(QStringLiteral("New network analyzer hardware detected.")) +
                                            u'\n' + TranslateText(QStringLiteral("Restarting the program...")),
                                    .Caption = TranslateText(QStringLiteral("Warning")),
                                    .Icon = QMessageBox::Warning});
        if (answer != QMessageBox::Ok) return;  // the program has been ended meanwhile
    }
    // Where settings cannot be saved, the new program would find new hardware again, and so on for ever.
    qputenv("PELDO_MODEL", QByteArray::number(FMain.Instrument.Device.ModelIndex()));
    if (RestartProgramFor([] {})) return;
    qunsetenv("PELDO_MODEL");
    if (!silent)
        AskUser({.Text = TranslateText(QStringLiteral("Restarting is Fail")),
                 .Caption = TranslateText(QStringLiteral("Error")),
                 .Icon = QMessageBox::Critical});
}
