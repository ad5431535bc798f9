#pragma once

#include <QByteArray>
#include <QString>

// Data files that come with the program, such as the table of the demo analyzer or firmware images, reached by name
// whatever its letter case. A file of that name in the folder "Resources" of the data folder takes the place of what is
// compiled in.

// Adds compiled-in data. `data` may refer to constant memory (QByteArray::fromRawData). On the main thread, before the
// first reader of that name.
void RegisterResource(const QString& name, QByteArray data);

// One resource, read line by line or as a whole. A missing one is empty.
class TResourceFile {
public:
    // Throws TFileError when there is a file of that name that cannot be read.
    explicit TResourceFile(const QString& name);

    const QByteArray& Data() const noexcept { return FData; }

    // The next line of big-endian UTF-16 text, or of 8-bit text in the code page; each has its own place. Returns the
    // length: 0 at the end, and when the text begins with an empty line. Later empty lines are passed over.
    int ReadLine(QString& text);
    int ReadAnsiLine(QString& text);

private:
    QByteArray FData;
    qsizetype FPlace = 0;      // of ReadLine, in units of two bytes
    qsizetype FAnsiPlace = 0;  // of ReadAnsiLine
};
