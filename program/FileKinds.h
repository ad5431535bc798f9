#pragma once

#include <QString>
#include <QStringList>
#include <array>

class TFastIni;

enum class TFileKind : int {
    S1P,
    CSV,
    State,
    Image,
    S2P,
    PerformanceTest,
    Segment,
    Limit,
    Ripple,
    Cable,
    Cal,
    CalKit,
    FixtureSim,
    PDF
};

// Where the user keeps each kind of file, and how such a file is named.
class TFileKinds {
public:
    // The folder in which a dialog opens: the one chosen last while it exists, else the kind's own in the data folder.
    // Ends in "/".
    QString GetKindFolder(TFileKind kind) const;
    // Remembers the folder; one that does not exist, or the kind's own, changes nothing.
    void SetKindFolder(TFileKind kind, const QString& folder);
    // ".cfg"
    static QString GetKindExtension(TFileKind kind);

    // The folders chosen last.
    void LoadSettings(const TFastIni& settings);
    void SaveSettings(TFastIni& settings) const;

    // The names of the files in the folder that match the mask, such as "*.png", sorted. Makes the folder.
    static QStringList ListFiles(const QString& folder, const QString& mask);

    // The name under which a file of this kind is saved when a person has typed `name` in a dialog: its extension is
    // added unless one of the dialog's filters stands there already. "BPF 2.4GHz" has none. `chosen` is the filter in
    // force; "All files" takes any extension.
    static QString NameToSave(TFileKind kind, const QString& name, const QString& filter, const QString& chosen);

private:
    std::array<QString, 14> FKindFolders;  // empty: the kind's own
};
