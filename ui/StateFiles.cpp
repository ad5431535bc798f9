#include "ui/StateFiles.h"

#include <QFileInfo>
#include <QScopeGuard>
#include <algorithm>
#include <array>

#include "foundation/Errors.h"
#include "foundation/FastIni.h"
#include "foundation/Files.h"
#include "foundation/Keywords.h"
#include "foundation/Translate.h"
#include "foundation/Waits.h"
#include "instrument/Instrument.h"
#include "model/CalKits.h"
#include "sweep/ScannerModule.h"
#include "traces/Channels.h"
#include "ui/MainModule.h"

namespace {

const QString Section = QStringLiteral("Network analyzer");
const QString SaveTypeKey = QStringLiteral("SaveType");
const QString CorrectionKey = QStringLiteral("RefCorrection");
const QString CorrectionOnKey = QStringLiteral("RefCorrectionEnable");

constexpr TKeyword<TSaveType> SaveTypeNames[] = {{QLatin1StringView("STAT"), TSaveType::State},
                                                 {QLatin1StringView("CST"), TSaveType::Cal},
                                                 {QLatin1StringView("DST"), TSaveType::Trace},
                                                 {QLatin1StringView("CDST"), TSaveType::All}};

struct TFlag {
    QString Key;
    bool& Value;
    bool Preset = false;
};

struct TChoice {
    QString Key;
    int& Value;
    int Last;
};

// How Touchstone files and pictures are made. The first choice is that of the preset state.
std::array<TChoice, 5> Choices(TMainModule& main) {
    TTouchstoneOptions& options = main.TouchstoneOptions;
    return {{{QStringLiteral("TouchType"), options.TouchType, 1},
             {QStringLiteral("TouchUnit"), options.TouchUnit, 3},
             {QStringLiteral("SPort"), options.SPort, 1},
             {QStringLiteral("TouchFormat"), options.TouchFormat, 2},
             {QStringLiteral("PrintColor"), main.ScreenImages.PrintColor, 2}}};
}

// The plain switches of the program.
std::array<TFlag, 8> Flags(TMainModule& main) {
    TCorrectionSwitches& switches = main.ScannerModule.Switches;
    TChartFlags& chart = main.ViewProperties.Flags;
    return {{{QStringLiteral("DisableFrequencyLabel"), chart.DisableFrequencyLabel},
             {QStringLiteral("FixedGrid"), chart.FixedGrid},
             {QStringLiteral("DisableUserCal"), switches.UserCorrectionDisabled},
             {QStringLiteral("DisableFactoryCal"), switches.SystemCorrectionDisabled},
             {QStringLiteral("DisableUserPowerCal"), switches.UserPowerCorrectionDisabled},
             {QStringLiteral("TouchTraceTransform"), main.TouchstoneOptions.TouchTraceTransform},
             {QStringLiteral("PrintInverted"), main.ScreenImages.PrintInverted, true},
             {QStringLiteral("PrintTime"), main.ScreenImages.PrintTime, true}}};
}

QString ChannelSection(int i) {
    return QStringLiteral("RangeView") + QString::number(i);
}

QString FileNameOf(const QString& name) {
    return CompleteFileName(name, DataFolder(u"State"), u".cfg");
}

bool IsState(const TFastIni& ini) {
    return std::ranges::any_of(ini.ReadSections(), [](const QString& section) {
        return section == Section || section == u"ScannerModule" || section.startsWith(u"RangeView");
    });
}

}  // namespace

void TStateFiles::WriteState(const QString& name) {
    TFastIni ini;
    ini.FileName = FileNameOf(name);
    FMain.Channels.SaveLayout(ini);
    for (const TFlag& flag : Flags(FMain)) IniWriteBoolIfNotDefault(ini, Section, flag.Key, flag.Value, flag.Preset);
    for (const TChoice& choice : Choices(FMain)) IniWriteIntegerIfNotDefault(ini, Section, choice.Key, choice.Value, 0);
    FMain.ScannerModule.Scanner.WriteScannerSettings(ini);
    IniWriteIntegerIfNotDefault(ini, Section, SaveTypeKey, static_cast<int>(FSaveType),
                                static_cast<int>(TSaveType::Cal));
    FMain.CalKitsModule.SaveSettings(ini);
    const TSyntZM4800& synthesizer = FMain.Instrument.SyntZM4800;
    IniWriteFloatIfNotDefault(ini, Section, CorrectionKey, synthesizer.GetReferenceCorrection(), 0);
    IniWriteBoolIfNotDefault(ini, Section, CorrectionOnKey, synthesizer.Settings().ReferenceCorrectionOn, false);
    for (int i = 0; i < MaxChannelCount; ++i)
        FMain.Channels.ChannelView(i)->SaveChannelState(ini, ChannelSection(i), FSaveType);
    ini.UpdateFile();
}

bool TStateFiles::ReadState(const QString& name) {
    if (ProgramFinalizing) return true;
    const QString fileName = name.isEmpty() ? name : FileNameOf(name);
    TFastIni ini(fileName);
    constexpr qint64 byteOrderMark = 3;
    if (!IsState(ini) && QFileInfo(fileName).size() > byteOrderMark)
        throw TFileError(TranslateText(QStringLiteral("This is not a state file:")) + u' ' + fileName);

    TScanner& scanner = FMain.ScannerModule.Scanner;
    const bool ready = FMain.InstrumentStatus.InstrumentReady();
    if (ready) scanner.AbortSweep();
    const auto restart = qScopeGuard([&] {
        scanner.RebuildScanList();
        if (ready && scanner.TriggerMode() != TTriggerMode::Hold) scanner.StartSweep(0);
    });
    Apply(ini);
    return name.isEmpty() || QFileInfo::exists(fileName);
}

void TStateFiles::Apply(TFastIni& ini) {
    TChannels& channels = FMain.Channels;
    channels.LoadLayout(ini);
    for (const TFlag& flag : Flags(FMain)) flag.Value = ini.ReadBool(Section, flag.Key, flag.Preset);
    for (const TChoice& choice : Choices(FMain))
        choice.Value = std::clamp(ini.ReadInteger(Section, choice.Key, 0), 0, choice.Last);
    FMain.ScannerModule.Scanner.ReadScannerSettings(ini);
    FSaveType = static_cast<TSaveType>(std::clamp(ini.ReadInteger(Section, SaveTypeKey, 1), 0, 3));
    FMain.CalKitsModule.LoadSettings(ini);
    TSyntZM4800& synthesizer = FMain.Instrument.SyntZM4800;
    synthesizer.SetReferenceCorrection(ini.ReadFloat(Section, CorrectionKey, 0));
    synthesizer.SetReferenceCorrectionState(ini.ReadBool(Section, CorrectionOnKey, false));
    for (int i = 0; i < MaxChannelCount; ++i)
        channels.ChannelView(i)->LoadChannelState(ini, ChannelSection(i), FSaveType, false);
    channels.UpdateAllCorrectionStates();
    channels.UpdateAllPowerCorrectionStates();

    TKeyRefresh& refresh = FMain.KeyRefresh;
    refresh.RequestScannerRefresh();
    refresh.RequestRangeRefresh();
    refresh.RequestViewRefresh();
    refresh.UpdateDisplayKeys();
    refresh.UpdateSystemKeys();
    OnChange();
}

QCoro::Task<> TStateFiles::Preset() {
    FMain.MainFrm.SetRemoteState(TRemoteState::Local);
    if (FMain.ScannerModule.Scanner.GetStandby()) co_await FMain.ScannerModule.Scanner.SetStandby(false);
    ReadState({});
}

void TStateFiles::SetSaveType(TSaveType type) {
    if (type == FSaveType) return;
    FSaveType = type;
    OnChange();
}

QString TStateFiles::GetSaveTypeText() const {
    return KeywordOf(SaveTypeNames, FSaveType);
}

void TStateFiles::SetSaveTypeText(const QString& text) {
    SetSaveType(ParseKeyword(SaveTypeNames, text, 205, QStringLiteral("Invalid save type specifier")));
}
