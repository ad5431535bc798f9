#include "ui/FileDialogs.h"

#include <QApplication>
#include <QDir>
#include <QFileDialog>
#include <QFileIconProvider>
#include <QFileInfo>
#include <QHeaderView>
#include <QLineEdit>
#include <QRegularExpressionValidator>
#include <QTreeView>
#include <functional>

#include "controls/MessageBoxes.h"
#include "controls/SaveDialog.h"
#include "foundation/StartOptions.h"
#include "foundation/Translate.h"
#include "program/FileKinds.h"

namespace {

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

// A file that is there: "BPF 2.4GHz", too, under the name with which it was saved.
QString AskFileToOpen(QFileDialog& dialog, const std::function<QString(const QString& typed)>& savedName) {
    dialog.setFileMode(QFileDialog::AnyFile);
    while (dialog.exec() == QDialog::Accepted) {
        const QString typed = dialog.selectedFiles().value(0);
        for (const QString& name : {typed, savedName(typed)})
            if (QFileInfo::exists(name)) return name;
        AskUser({.Text = typed + u'\n' + TranslateText(QStringLiteral("There is no such file")),
                 .Caption = dialog.windowTitle(),
                 .Icon = QMessageBox::Warning});
    }
    return {};
}

}  // namespace

QString AskFile(TFileKinds& kinds, TFileKind kind, const QString& filter, bool save) {
    if (StartOptions().HiddenMode) return {};
    const QString folder = kinds.GetKindFolder(kind);
    QDir().mkpath(folder);
    TFileIcons icons;
    QFileDialog dialog(QApplication::activeWindow(), {}, folder, filter);
    dialog.setIconProvider(&icons);
    if (const auto* const list = dialog.findChild<QTreeView*>()) {  // not in the dialog of a desktop
        list->header()->setSectionResizeMode(QHeaderView::ResizeToContents);
        list->header()->setSectionResizeMode(0, QHeaderView::Stretch);
    }
    // Of a name with quotation marks, such as that of a 2" pipe, the dialog would take a part.
    if (auto* const edit = dialog.findChild<QLineEdit*>(); edit && save)
        edit->setValidator(new QRegularExpressionValidator(QRegularExpression(QStringLiteral("[^\"]*")), edit));
    dialog.setDefaultSuffix(TFileKinds::GetKindExtension(kind).mid(1));
    QObject::connect(&dialog, &QFileDialog::filterSelected, &dialog, [&](const QString& chosen) {
        dialog.setDefaultSuffix(TFileKinds::NameToSave(kind, {}, filter, chosen).mid(1));
    });
    const auto savedName = [&](const QString& typed) {
        return TFileKinds::NameToSave(kind, typed, filter, dialog.selectedNameFilter());
    };
    const QString name = save ? AskNameToSave(dialog, savedName) : AskFileToOpen(dialog, savedName);
    if (!name.isEmpty()) kinds.SetKindFolder(kind, QFileInfo(name).path());
    return name;
}
