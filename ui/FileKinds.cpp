#include "ui/FileKinds.h"

#include <QApplication>
#include <QDir>
#include <QFileDialog>
#include <QFileIconProvider>
#include <QFileInfo>
#include <QHeaderView>
#include <QRegularExpression>
#include <QTreeView>

#include "foundation/FastIni.h"
#include "foundation/Files.h"
#include "foundation/StartOptions.h"
#include "foundation/Translate.h"
#include "ui/MessageBoxes.h"

namespace {

struct TKindDefaults {
    QStringView Folder;
    QStringView Extension;
};

// By kind.
constexpr std::array<TKindDefaults, 13> KindDefaults{{{u"Touchstone", u".s1p"},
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
                                                      {u"FixtureSim", u".s2p"}}};

const QString Section = QStringLiteral("SavedPathes");

QString KeyOfKind(size_t kind) {
    return QStringLiteral("SavePath") + QString::number(kind);
}

QString WithSlash(const QString& folder) {
    return folder.endsWith(u'/') ? folder : folder + u'/';
}

// Tells files by their names. The usual way is to read from each of them, which holds up the analyzer and its remote
// clients in a slow folder, and for ever at a file that waits for its writer. Asked by other threads too.
class TFileIcons : public QFileIconProvider {
public:
    using QFileIconProvider::icon;
    QIcon icon(const QFileInfo& file) const override { return icon(file.isDir() ? Folder : File); }
    QString type(const QFileInfo& file) const override { return file.isDir() ? FFolder : file.suffix(); }

private:
    const QString FFolder = TranslateText(QStringLiteral("Folder"));
};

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

void TFileKinds::LoadSavedPaths() {
    const TFastIni ini(SettingsFile());
    for (size_t i = 0; i < FKindFolders.size(); ++i) FKindFolders[i] = ini.ReadString(Section, KeyOfKind(i), {});
}

void TFileKinds::SaveSavedPaths() const {
    TFastIni ini(SettingsFile());
    ini.EraseSection(Section);
    for (size_t i = 0; i < FKindFolders.size(); ++i)
        IniWriteStringIfNotDefault(ini, Section, KeyOfKind(i), FKindFolders[i], {});
    ini.UpdateFile();
}

QStringList TFileKinds::ListFiles(const QString& folder, const QString& mask) {
    QDir().mkpath(folder);
    return QDir(folder).entryList({mask}, QDir::Files, QDir::Name);
}

QString TFileKinds::NameToSave(TFileKind kind, const QString& name, const QString& filter, const QString& chosen) {
    static const QRegularExpression endings(QStringLiteral("\\*(\\.\\w+)"));
    for (auto ending = endings.globalMatch(filter); ending.hasNext();)
        if (name.endsWith(ending.next().captured(1), Qt::CaseInsensitive)) return name;
    if (!endings.match(chosen).hasMatch() && !QFileInfo(name).suffix().isEmpty()) return name;
    return name + GetKindExtension(kind);
}

QString TFileKinds::AskFile(TFileKind kind, const QString& filter, bool save) {
    if (StartOptions().HiddenMode) return {};
    const QString folder = GetKindFolder(kind);
    QDir().mkpath(folder);
    TFileIcons icons;
    QFileDialog dialog(QApplication::activeWindow(), {}, folder, filter);
    dialog.setIconProvider(&icons);
    if (const auto* const list = dialog.findChild<QTreeView*>()) {  // not in the dialog of a desktop
        list->header()->setSectionResizeMode(QHeaderView::ResizeToContents);
        list->header()->setSectionResizeMode(0, QHeaderView::Stretch);
    }
    dialog.setAcceptMode(save ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
    dialog.setFileMode(save ? QFileDialog::AnyFile : QFileDialog::ExistingFile);
    dialog.setDefaultSuffix(GetKindExtension(kind).mid(1));
    while (dialog.exec() == QDialog::Accepted) {
        const QString typed = dialog.selectedFiles().value(0);
        const QString name = save ? NameToSave(kind, typed, filter, dialog.selectedNameFilter()) : typed;
        // The dialog has asked for the typed name only.
        if (name != typed && QFileInfo::exists(name) &&
            !AskYesNo(TranslateText(QStringLiteral("Confirm")),
                      name + u'\n' + TranslateText(QStringLiteral("The file exists already. Replace it?"))))
            continue;
        SetKindFolder(kind, QFileInfo(name).path());
        return name;
    }
    return {};
}
