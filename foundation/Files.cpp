#include "foundation/Files.h"

#include <fcntl.h>
#include <iconv.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QStandardPaths>
#include <QStringDecoder>
#include <QTemporaryFile>
#include <array>
#include <cerrno>
#include <cstring>

#include "foundation/Errors.h"

namespace {

constexpr const char* CodePageName = "WINDOWS-1251";

// Converts with iconv and puts `replacement` where a character has no equal.
QByteArray Convert(const char* to, const char* from, QByteArrayView input, size_t unit, QByteArrayView replacement) {
    const iconv_t converter = iconv_open(to, from);
    if (converter == iconv_t(-1)) return {};
    QByteArray source = input.toByteArray();
    char* in = source.data();
    size_t left = static_cast<size_t>(source.size());
    QByteArray result;
    std::array<char, 4096> buffer;
    while (left > 0) {
        char* out = buffer.data();
        size_t room = buffer.size();
        const size_t done = iconv(converter, &in, &left, &out, &room);
        result.append(buffer.data(), out - buffer.data());
        if (done == size_t(-1) && errno != E2BIG) {
            const size_t skip = std::min(unit, left);
            in += skip;
            left -= skip;
            result.append(replacement.data(), replacement.size());
        }
    }
    iconv_close(converter);
    return result;
}

QString SystemFailure(const char* format, const QString& path, int code) {
    return QString::fromLatin1(format).arg(path, QString::fromLocal8Bit(std::strerror(code)));
}

bool CanWrite(const QString& folder) {
    QTemporaryFile probe(folder + QStringLiteral("/.write-XXXXXX"));
    return probe.open();
}

// A file descriptor that closes itself.
class TDescriptor {
public:
    explicit TDescriptor(int value) noexcept : FValue(value) {}
    ~TDescriptor() { Close(); }
    TDescriptor(const TDescriptor&) = delete;
    TDescriptor& operator=(const TDescriptor&) = delete;
    int Value() const noexcept { return FValue; }
    bool Close() noexcept {
        const int value = std::exchange(FValue, -1);
        return value < 0 || close(value) == 0;
    }

private:
    int FValue;
};

QString FindDataFolder() {
    QString folder = qEnvironmentVariable("PELDO_DATA");
    if (folder.isEmpty()) {
        folder = QCoreApplication::applicationDirPath();
        if (!CanWrite(folder))
            folder = QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + QStringLiteral("/PELDO");
    }
    folder = QDir(folder).absolutePath();
    QDir().mkpath(folder);
    return folder.endsWith(u'/') ? folder : folder + u'/';
}

// Letters, digits and line breaks have a zero in one half of their UTF-16 units, always the same one; 8-bit text has
// next to none. That tells more than a mark, which may be missing or stand before text of another kind.
std::optional<QStringConverter::Encoding> FindUtf16(QByteArrayView bytes) {
    const QByteArrayView head = bytes.first(std::min<qsizetype>(bytes.size(), 4096));
    std::array<qsizetype, 2> zeros{};
    bool controls = false;
    for (qsizetype i = 0; i < head.size(); ++i) {
        const auto byte = static_cast<uint8_t>(head[i]);
        zeros[static_cast<size_t>(i % 2)] += byte == 0;
        controls = controls || (byte < 0x20 && byte != '\t' && byte != '\r' && byte != '\n');
    }
    const auto [even, odd] = zeros;
    if (odd * 4 > head.size() && even * 4 < odd) return QStringConverter::Utf16LE;
    if (even * 4 > head.size() && odd * 4 < even) return QStringConverter::Utf16BE;
    if (controls && head.startsWith("\xFF\xFE")) return QStringConverter::Utf16LE;
    if (controls && head.startsWith("\xFE\xFF")) return QStringConverter::Utf16BE;
    return {};
}

}  // namespace

QString DataFolder() {
    // Read anew when the variable changes: tests give each case a folder of its own.
    static QString variable, folder;
    if (const QString present = qEnvironmentVariable("PELDO_DATA"); folder.isEmpty() || present != variable) {
        folder = FindDataFolder();
        variable = present;
    }
    return folder;
}

QString DataFolder(QStringView name) {
    return DataFolder() + name.toString() + u'/';
}

QString CompleteFileName(QString name, const QString& folder, QStringView extension) {
    name.replace(u'\\', u'/');
    const qsizetype slash = name.lastIndexOf(u'/');
    if (slash < 0)
        name = (folder.endsWith(u'/') ? folder : folder + u'/') + name;
    else if (!name.startsWith(u'/'))
        name = DataFolder() + name;
    const qsizetype file = name.lastIndexOf(u'/') + 1;
    if (file < name.size() && name.indexOf(u'.', file) < 0) name += extension;
    const bool isFolder = name.endsWith(u'/');
    name = QDir::cleanPath(name);
    if (isFolder && !name.endsWith(u'/')) name += u'/';
    return FindIgnoringCase(name);
}

QString FindIgnoringCase(const QString& path) {
    if (path.isEmpty() || QFileInfo::exists(path) || !path.startsWith(u'/')) return path;
    // Follow the path as far as it exists, each part with its exact name first.
    QString found;
    const QStringList parts = path.split(u'/');
    for (qsizetype i = 1; i < parts.size(); ++i) {
        QString next = found + u'/' + parts[i];
        if (!parts[i].isEmpty() && !QFileInfo::exists(next)) {
            const QStringList entries =
                QDir(found.isEmpty() ? QStringLiteral("/") : found)
                    .entryList(QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot);
            for (const QString& entry : entries) {
                if (entry.compare(parts[i], Qt::CaseInsensitive) == 0) {
                    next = found + u'/' + entry;
                    break;
                }
            }
        }
        found = next;
    }
    return found;
}

QByteArray ReadRegularFile(const QString& path, qint64 limit) {
    constexpr const char* message = "Cannot open file \"%1\". %2";
    // Without O_NONBLOCK a named pipe would hold the program before its kind is known.
    const TDescriptor file(open(QFile::encodeName(path).constData(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    if (file.Value() < 0) throw TFileError(SystemFailure(message, path, errno));
    struct stat status {};
    if (fstat(file.Value(), &status) != 0) throw TFileError(SystemFailure(message, path, errno));
    if (!S_ISREG(status.st_mode))
        throw TFileError(SystemFailure(message, path, S_ISDIR(status.st_mode) ? EISDIR : EINVAL));
    if (status.st_size > limit) throw TFileError(SystemFailure(message, path, EFBIG));
    QByteArray content(status.st_size, Qt::Uninitialized);
    qint64 size = 0;
    while (size < content.size()) {
        const ssize_t count = read(file.Value(), content.data() + size, static_cast<size_t>(content.size() - size));
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) throw TFileError(SystemFailure(message, path, errno));
        if (count == 0) break;
        size += count;
    }
    content.truncate(size);
    return content;
}

void WriteWholeFile(const QString& path, QByteArrayView content) {
    constexpr const char* message = "Cannot create file \"%1\". %2";
    // A link keeps its place: what it names is written.
    const QString link = QFileInfo(path).isSymLink() ? QFileInfo(path).canonicalFilePath() : QString();
    const QString target = link.isEmpty() ? path : link;
    const QFileInfo old(target);
    if (old.exists() && !old.isFile()) throw TFileError(SystemFailure(message, path, old.isDir() ? EISDIR : EINVAL));
    QDir().mkpath(old.path());

    const QByteArray place = QFile::encodeName(target);
    QByteArray beside = place + ".XXXXXX";
    TDescriptor file(mkostemp(beside.data(), O_CLOEXEC));
    if (file.Value() < 0) throw TFileError(SystemFailure(message, path, errno));
    const auto fail = [&](int code) {
        unlink(beside.constData());
        throw TFileError(SystemFailure(message, path, code));
    };
    for (qsizetype done = 0; done < content.size();) {
        const ssize_t count = write(file.Value(), content.data() + done, static_cast<size_t>(content.size() - done));
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) fail(errno);
        done += count;
    }
    // The rights of the old file, or those that a new one would get.
    struct stat status {};
    if (stat(place.constData(), &status) == 0) {
        fchmod(file.Value(), status.st_mode & 07777);
    } else {
        const mode_t mask = umask(0);
        umask(mask);
        fchmod(file.Value(), 0666 & ~mask);
    }
    if (fsync(file.Value()) != 0) fail(errno);
    if (!file.Close()) fail(errno);
    if (rename(beside.constData(), place.constData()) != 0) fail(errno);
}

QString DecodeText(QByteArrayView bytes) {
    return QString::fromUtf8(DecodeToUtf8(QByteArray::fromRawData(bytes.data(), bytes.size())));
}

QByteArray DecodeToUtf8(QByteArray bytes) {
    if (const auto encoding = FindUtf16(bytes)) return QString(QStringDecoder(*encoding)(bytes)).toUtf8();
    if (bytes.startsWith("\xEF\xBB\xBF")) return bytes.sliced(3);
    if (bytes.isValidUtf8()) return bytes;
    // Two of the three bytes of a mark open no text in the code page.
    for (const char* mark : {"\xEF\xBB", "\xEF\xBF", "\xBB\xBF", "\xFF\xFE", "\xFE\xFF"})
        if (bytes.startsWith(mark)) return DecodeToUtf8(bytes.sliced(2));
    return FromCodePage(bytes).toUtf8();
}

QByteArray ToCodePage(QStringView text) {
    const QByteArrayView units(reinterpret_cast<const char*>(text.utf16()), text.size() * 2);
    return Convert(CodePageName, "UTF-16LE", units, 2, "?");
}

QString FromCodePage(QByteArrayView bytes) {
    return QString::fromUtf8(Convert("UTF-8", CodePageName, bytes, 1, "\xEF\xBF\xBD"));
}

QStringList SplitLines(const QString& text) {
    QStringList lines;
    ForEachLine(QStringView(text), [&](QStringView line) { lines.append(line.toString()); });
    return lines;
}
