#pragma once

#include <QByteArray>
#include <QByteArrayView>
#include <QString>
#include <QStringList>

// Where files lie, what a name means, and safe reading and writing.

// The one folder of the program's own files, absolute, ending in "/": the folder that PELDO_DATA names; else the
// program's own folder when it can be written; else "PELDO" in the user's data directory. Made when missing.
QString DataFolder();

// A folder in the data folder, ending in "/". Not made.
QString DataFolder(QStringView name);

// Turns a name from a person, a remote client or an old file into a path. "\" counts as "/". A bare name, without any
// folder, lies in `folder`; a relative one below the data folder. A name without extension gets `extension` (".s2p").
// When no such file exists but one that differs only in letter case does, that one is meant.
QString CompleteFileName(QString name, const QString& folder, QStringView extension = {});

// Does what CompleteFileName does for letter case, for a whole path.
QString FindIgnoringCase(const QString& path);

constexpr qint64 MaxSettingsSize = 256 << 20;

// The content of a regular file. Throws TFileError: missing, no regular file, larger than `limit`, unreadable.
QByteArray ReadRegularFile(const QString& path, qint64 limit = MaxSettingsSize);

// Writes beside the place, flushes, and renames over the old file, which stays whole until then. Missing folders are
// made. Throws TFileError.
void WriteWholeFile(const QString& path, QByteArrayView content);

// Text of a file: what its byte-order mark says; without one strict UTF-8, else the 8-bit code page.
QString DecodeText(QByteArrayView bytes);

// The 8-bit code page of old files, Windows-1251, for fields of fixed size. What it lacks becomes "?".
QByteArray ToCodePage(QStringView text);
QString FromCodePage(QByteArrayView bytes);

// The lines of a text: split at CR LF, lone CR and lone LF; a last empty line does not count.
QStringList SplitLines(const QString& text);
