#pragma once

#include <QByteArray>
#include <QByteArrayView>
#include <QString>
#include <QStringList>
#include <algorithm>
#include <cstring>
#include <type_traits>

// Where files lie, what a name means, and safe reading and writing.

// The one folder of the program's own files, absolute, ending in "/": the folder that PELDO_DATA names; else the
// program's own folder when it can be written, and is not one in which the program is built; else "PELDO" in the user's
// data directory. Made when missing. tools/take-files knows the last one, too.
QString DataFolder();

// A folder in the data folder, ending in "/". Not made.
QString DataFolder(QStringView name);

// System/Setup.dat: what the program knows from one run to the next. Each of its parts has a section there.
QString SettingsFile();

// Turns a name from a person, a remote client or an old file into a path. "\" counts as "/". A bare name, without any
// folder, lies in `folder`; a relative one below the data folder. A name without extension gets `extension` (".s2p").
// When no such file exists but one that differs only in letter case does, that one is meant.
QString CompleteFileName(QString name, const QString& folder, QStringView extension = {});

// Does what CompleteFileName does for letter case, for a whole path.
QString FindIgnoringCase(const QString& path);

// State files with the calibrations of all channels reach gigabytes.
constexpr qint64 MaxSettingsSize = qint64(4) << 30;

// The content of a regular file. Throws TFileError: missing, no regular file, larger than `limit`, unreadable.
QByteArray ReadRegularFile(const QString& path, qint64 limit = MaxSettingsSize);

// Writes beside the place, flushes, and renames over the old file, which stays whole until then and passes on its
// rights. Missing folders are made. Throws TFileError, also when the old file is write-protected or no regular file.
void WriteWholeFile(const QString& path, QByteArrayView content);

// Text of a file as UTF-8, without a copy when it is that already: what its byte-order mark says; without one strict
// UTF-8, else the 8-bit code page. A mark that is damaged or plainly wrong is put right.
QByteArray DecodeToUtf8(QByteArray bytes);

// The 8-bit code page of old files, Windows-1251, for fields of fixed size. What it lacks becomes "?".
QByteArray ToCodePage(QStringView text);
QString FromCodePage(QByteArrayView bytes);

// The lines of a text: split at CR LF, lone CR and lone LF; a last empty line does not count.
QStringList SplitLines(const QString& text);

// The same without copies: `work` gets each line as a view of `text`, a QStringView or a QByteArrayView.
template <class T, class F>
void ForEachLine(T text, F&& work) {
    using C = std::remove_cv_t<typename T::value_type>;
    const auto find = [&text](auto from, char16_t c) {
        if constexpr (sizeof(C) > 1)
            return std::find(from, text.end(), C(c));
        else if (const void* const at = from == text.end() ? nullptr : std::memchr(from, c, text.end() - from))
            return static_cast<decltype(from)>(at);
        else
            return text.end();
    };
    auto feed = find(text.begin(), u'\n'), carriageReturn = find(text.begin(), u'\r');
    for (auto start = text.begin(); start != text.end();) {
        const auto end = std::min(feed, carriageReturn);
        work(T(start, end));
        if (end == text.end()) break;
        start = end + 1;
        if (*end == C(u'\r') && start != text.end() && *start == C(u'\n')) ++start;
        if (feed < start) feed = find(start, u'\n');
        if (carriageReturn < start) carriageReturn = find(start, u'\r');
    }
}
