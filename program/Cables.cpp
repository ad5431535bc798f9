#include "program/Cables.h"

#include <algorithm>

#include "foundation/Errors.h"
#include "foundation/FastIni.h"
#include "foundation/Files.h"
#include "foundation/Translate.h"
#include "model/SettingKeys.h"
#include "traces/RangeView.h"

namespace {

const QString ListSection = QStringLiteral("CableList");
const QString VersionKey = QStringLiteral("Version");
const QString CountKey = QStringLiteral("Count");
constexpr int MaxCables = 10'000;
constexpr int MaxNameLength = 39;

const std::vector<TCableStd>& BuiltIn() {
    static const std::vector<TCableStd> cables{{TranslateText(QStringLiteral("User Defined"))},
                                               {QStringLiteral("RG142"), 0.69, 0.443},
                                               {QStringLiteral("RG17, 17A"), 0.659, 0.18},
                                               {QStringLiteral("RG174"), 0.66, 0.984},
                                               {QStringLiteral("RG178B"), 0.69, 1.509},
                                               {QStringLiteral("RG187, 188"), 0.69, 1.017},
                                               {QStringLiteral("RG213/U"), 0.66, 0.292},
                                               {QStringLiteral("RG214"), 0.659, 0.292},
                                               {QStringLiteral("RG223"), 0.659, 0.165},
                                               {QStringLiteral("RG55, 55A, 55B"), 0.659, 0.541},
                                               {QStringLiteral("RG58, 58B"), 0.659, 1.574},
                                               {QStringLiteral("RG58A, 58C"), 0.659, 0.787},
                                               {QStringLiteral("RG8, 8A, 10, 10A"), 0.659, 0.262},
                                               {QStringLiteral("RG9, 9A"), 0.659, 0.289}};
    return cables;
}

QString CableFile() {
    return DataFolder(u"System") + QStringLiteral("Cables.dat");
}

QString CableSection(size_t i) {
    return QStringLiteral("Cable") + QString::number(i + 1);
}

// A key that is missing means what the cable built in at the same place has.
template <class TCable, class F>
void ForEachKey(TCable& cable, size_t i, F visit) {
    const TCableStd def = i < BuiltIn().size() ? BuiltIn()[i] : TCableStd();
    visit(QStringLiteral("Type"), cable.Type, def.Type, AnyValue);
    visit(QStringLiteral("VelocityFactor"), cable.VelocityFactor, def.VelocityFactor, AnyValue);
    visit(QStringLiteral("Loss"), cable.Loss, def.Loss, AnyValue);
    visit(QStringLiteral("Frequency"), cable.Frequency, def.Frequency, AnyValue);
}

int BuiltInCount() {
    return static_cast<int>(BuiltIn().size());
}

}  // namespace

TCables::TCables() : FList(BuiltIn()) {
    GuardedEvent([this] { Read(TFastIni(CableFile())); });
}

bool TCables::Read(const TFastIni& ini) {
    if (ini.ReadInteger(ListSection, VersionKey, 1) != 1) return false;
    const int count = Limit(ini.ReadInteger(ListSection, CountKey, BuiltInCount()), 0, MaxCables);
    FList.assign(static_cast<size_t>(count), {});
    for (size_t i = 0; i < FList.size(); ++i) {
        const QString section = CableSection(i);
        ForEachKey(FList[i], i, TSettingReader{ini, section});
        FList[i].Type.truncate(MaxNameLength);
    }
    return true;
}

void TCables::LoadListFile(const QString& name) {
    const QString path = CompleteFileName(name, DataFolder(u"Cable"), u".cbl");
    const TFastIni ini(path);
    // What is built in leaves no keys: a list may hold a single cable that differs.
    const QStringList sections = ini.ReadSections();
    const bool isList =
        std::ranges::any_of(sections, [](const QString& section) { return section.startsWith(u"Cable"); });
    if (!isList || !Read(ini))
        throw TFileError(TranslateText(QStringLiteral("This is not a list of cables:")) + u' ' + path);
    FChanged = true;
}

void TCables::SaveCables() const {
    if (!FChanged) return;
    TFastIni ini(CableFile());
    ini.Clear();
    IniWriteIntegerIfNotDefault(ini, ListSection, CountKey, static_cast<int>(FList.size()), BuiltInCount());
    for (size_t i = 0; i < FList.size(); ++i) {
        const QString section = CableSection(i);
        ForEachKey(FList[i], i, TSettingWriter{ini, section});
    }
    ini.UpdateFile();
}

void UseCable(TRangeView& view, const TCableStd& cable) {
    view.SetCableType(cable.Type);
    view.SetVelocityFactor(cable.VelocityFactor);
    view.SetCableLoss(cable.Loss);
    view.SetCableLossFrequency(cable.Frequency);
}
