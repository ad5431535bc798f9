#pragma once

#include <QCoroTask>
#include <QString>
#include <array>
#include <chrono>
#include <memory>
#include <optional>

#include "foundation/Event.h"
#include "foundation/Waits.h"
#include "procedures/ECalMemory.h"

class TModuleRun;
class TProcedureFrame;
class TRange;
struct TProcedures;

// What can be told of a module and its selected characterization. Empty without them.
struct TModuleDescription {
    double Temperature = 0;  // degrees Celsius
    bool HasThermalData = false;
    TInfoRecord Info;
};

// The electronic calibration module, connected or not. It serves all channels.
//
// Analyzer ports and module ports count from 0. Setters that change nothing do nothing; the others end in OnChange.
class TECal {
public:
    explicit TECal(TProcedures& procedures);
    ~TECal();
    TECal(const TECal&) = delete;
    TECal& operator=(const TECal&) = delete;

    TEvent<> OnChange;                      // the connection, a setting or the state of the switches
    TEvent<bool, const QString&> OnBanner;  // a warning, or what is going on; an empty text ends that

    // ---- The module

    // Looks whether the module is still there, and for one when there is none.
    QCoro::Task<> CheckConnection();
    bool IsConnected() const noexcept { return FModule != nullptr; }
    QString ModelName() const;                             // empty without a module
    QString SerialNumber() const;                          // "00000000" without one
    int ModulePortCount() const noexcept;                  // 4 without one
    QCoro::Task<std::optional<double>> ReadTemperature();  // degrees Celsius
    QCoro::Task<TModuleDescription> Describe();
    // The same as one line, its fields parted by commas. Throws TAbortError without a module.
    QCoro::Task<QString> GetInformation();

    // ---- Settings

    // The port of the module that is connected to a port of the analyzer. Throw TAbortError when there is no such port
    // of the analyzer; one that the module doesn't have is limited.
    int GetPortOrientation(int port) const;
    void SetPortOrientation(int port, int modulePort);
    // Every procedure finds that out first.
    bool AutoOrientation() const noexcept { return FAutoOrientation; }
    void SetAutoOrientation(bool on) { Change(FAutoOrientation, on); }

    int Characterization() const noexcept { return FCharacterization; }  // 0 factory, 1 to 3 user
    void SetCharacterization(int number);
    QString GetCharacterizationText() const;            // "CHAR0" to "CHAR3"
    void SetCharacterizationText(const QString& text);  // throws TAbortError for any other
    static QString CharacterizationCaption(int number);

    bool ThermalCompensation() const noexcept { return FThermalCompensation; }
    void SetThermalCompensation(bool on) { Change(FThermalCompensation, on); }

    // ---- Switches

    int SwitchState() const noexcept;
    // Returns when the switches have settled. False when the module has no such state, or doesn't answer.
    QCoro::Task<bool> SetSwitchState(int state);
    QCoro::Task<bool> SetSwitchState(int state, std::chrono::milliseconds settleTime);
    // By what a port of the module sees: "SHOR", "OPEN", "LOAD", "LOAD2", "OPEN2"; to be read also "CHK" and, for a way
    // through, "UNKN".
    QString GetPortStateText(int modulePort) const;
    QCoro::Task<bool> SetPortStateText(int modulePort, QString text);  // throws TAbortError for any other
    QCoro::Task<bool> SetThruState(int modulePort1, int modulePort2);

    // ---- Procedures
    //
    // They measure a channel, or its frequencies, between the receiving and the driving port; when these are the same,
    // only what the module reflects. While another procedure is under way they cancel that one, and fail. OnBanner
    // tells how they go on. Failures are thrown as TAbortError.

    // Finds out which ports of the module are connected, for GetPortOrientation. False when it is known of the driving
    // port only.
    QCoro::Task<bool> PerformAutoOrientation(int receiver, int source);
    // The same for all ports of the analyzer. Some may be without the module.
    QCoro::Task<> PerformAutoOrientation();
    // Calibrates a channel: one port, or the path from one port to another. When its measurement fails, the channel is
    // left without calibration.
    QCoro::Task<> Calibrate(int channel, int receiver, int source);
    // Shows the module's check standard to the channel, and what it ought to be as memories of the traces.
    QCoro::Task<> ConfidenceCheck(int channel, int receiver, int source);

    // ---- The user's characterizations

    // They ask the person first. The selected one is meant, unless it is that of the factory.
    QCoro::Task<> EraseCharacterization();
    QCoro::Task<> EraseAllUserCharacterizations();
    // From the file that the last change of it has left, see TKeptMemory.
    QCoro::Task<> RestoreCharacterization();

private:
    template <class T>
    void Change(T& field, T value) {
        if (std::exchange(field, value) != value) OnChange();
    }
    void SetModule(std::shared_ptr<TECalBase> module);
    // For all that goes by the model. Throws when the module does not tell it.
    QCoro::Task<> Identify();

    // ECalCalibration.cpp
    friend class TModuleRun;
    // Whoever has waited goes on with the module that it began with or not at all: throws when that was unplugged, also
    // when it is back.
    void CheckPresence(const std::shared_ptr<TECalBase>& module) const;
    QCoro::Task<> Report(QCoro::Task<> procedure);
    QCoro::Task<std::optional<double>> Probe(TModuleRun& run, TProcedureFrame& frame, const TRange& range, int state,
                                             int receiver);
    QCoro::Task<bool> FindPorts(TModuleRun& run, int channel);
    QCoro::Task<bool> DetectOrientation(TModuleRun& run, int channel);
    QCoro::Task<bool> DetectSomeOrientation(TModuleRun& run, int channel);
    QCoro::Task<> OrientPath(TModuleRun& run);
    QCoro::Task<> OrientPorts(TModuleRun& run);
    void CheckOrientation(const TModuleRun& run) const;
    QCoro::Task<> CalibrateChannel(TModuleRun& run, int channel);
    QCoro::Task<> MeasureStandards(TModuleRun& run, int channel);
    QCoro::Task<> CheckChannel(TModuleRun& run, int channel);

    QCoro::Task<> TellFailure(QCoro::Task<> change);
    QCoro::Task<> Erase(QString question, int first, int last);
    QCoro::Task<> Restore(int number);
    QCoro::Task<> ChangeCharacterizations(QString question, QString banner, int first, int last,
                                          TKeptMemory::TChange change);

    TProcedures& FProcedures;
    const TUsbRoute FRoute;  // as it was at the start of the program
    const std::shared_ptr<const bool> FAlive = std::make_shared<const bool>(true);

    std::shared_ptr<TECalBase> FModule;
    TModuleRun* FRun = nullptr;  // the procedure that is under way
    bool FChecking = false;
    bool FCheckAgain = false;
    int FLastState = 0;    // for a module that comes back
    TStopwatch FSwitched;  // since the switches were told something new

    std::array<int, 4> FPortOrientation{0, 1, 1, 1};
    bool FAutoOrientation = true;
    bool FThermalCompensation = true;
    int FCharacterization = 0;
};
