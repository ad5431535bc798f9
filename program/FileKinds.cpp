#include "program/FileKinds.h"

#include <QDir>
#include <QFileInfo>
#include <QRegularExpression>

#include "foundation/FastIni.h"
#include "foundation/Files.h"

namespace {

struct TKindDefaults {
    QStringView Folder;
    QStringView Extension;
};

// Indexed by TFileKind.
constexpr std::array<TKindDefaults, 14> KindDefaults{{{u"Touchstone", u".s1p"},
                                                      {u"CSV", u".csv"},
                                                      {u"State", u".cfg"},
                                                      {u"Image", u".png"},
                                                      {u"Touchstone", u".s2p"},
                                                      {u"PerformanceTest", u".fct"},
                                                      {u"Segment", u".seg"},
                                                      {u"Limit", u".lim"},
                                                      {u"Limit", u".rlm"},
                                                      {u"Cable", u".cbl"},
                                                      {u"State", u".cal"},
                                                      {u"CalKit", u".ckd"},
                                                      {u"FixtureSim", u".s2p"},
                                                      {u"Image", u".pdf"}}};

const QString Section = QStringLiteral("SavedPathes");

QString KeyOfKind(size_t kind) {
    return QStringLiteral("SavePath") + QString::number(kind);
}

QString WithSlash(const QString& folder) {
    return folder.endsWith(u'/') ? folder : folder + u'/';
}

}  // namespace

QString TFileKinds::GetKindFolder(TFileKind kind) const {
    const size_t i = static_cast<size_t>(kind);
    const QString& last = FKindFolders[i];
    return !last.isEmpty() && QFileInfo(last).isDir() ? WithSlash(last) : DataFolder(KindDefaults[i].Folder);
}

void TFileKinds::SetKindFolder(TFileKind kind, const QString& folder) {
    const size_t i = static_cast<size_t>(kind);
    const QString chosen = QDir::cleanPath(folder);
    if (WithSlash(chosen) != DataFolder(KindDefaults[i].Folder) && QFileInfo(chosen).isDir()) FKindFolders[i] = chosen;
}

QString TFileKinds::GetKindExtension(TFileKind kind) {
    return KindDefaults[static_cast<size_t>(kind)].Extension.toString();
}

void TFileKinds::LoadSettings(const TFastIni& settings) {
    for (size_t i = 0; i < FKindFolders.size(); ++i) FKindFolders[i] = settings.ReadString(Section, KeyOfKind(i), {});
}

void TFileKinds::SaveSettings(TFastIni& settings) const {
    settings.EraseSection(Section);
    for (size_t i = 0; i < FKindFolders.size(); ++i)
        IniWriteStringIfNotDefault(settings, Section, KeyOfKind(i), FKindFolders[i], {});
}

QStringList TFileKinds::ListFiles(const QString& folder, const QString& mask) {
    QDir().mkpath(folder);
    return QDir(folder).entryList({mask}, QDir::Files, QDir::Name);
}

QString TFileKinds::NameToSave(TFileKind kind, const QString& name, const QString& filter, const QString& chosen) {
    static const QRegularExpression endings(QStringLiteral("\\*(\\.\\w+)"));
    for (auto ending = endings.globalMatch(filter); ending.hasNext();)
        if (name.endsWith(ending.next().captured(1), Qt::CaseInsensitive)) return name;
    const QRegularExpressionMatch ending = endings.match(chosen);
    return ending.hasMatch() ? name + ending.captured(1) : WithExtension(name, GetKindExtension(kind));
}
