#pragma once

#include <QByteArray>
#include <QByteArrayView>
#include <QHash>
#include <QString>
#include <QStringList>
#include <algorithm>
#include <deque>
#include <functional>
#include <vector>

// Whose settings a store holds: those of this program (UTF-8 with a byte-order mark; a store without sections deletes
// its file) or of a plug-in (8-bit text without a mark; an empty store leaves its file alone).
enum class TIniKind { Program, Plugin };

// Settings text of sections and lines name=value, for one pass of reading or writing: the constructor reads the whole
// file, UpdateFile() writes it whole, in between all happens in memory. Letter case counts in names of sections and
// keys.
//
// Writing appends and never replaces, so a writer erases its section first; a reader gets the last line of a name, and
// removing that one uncovers the line before it. A key that is absent means its default.
//
// Every operation takes constant time however many sections and keys there are. One thread at a time, also for reading.
class TFastIni {
public:
    // Reads the file when there is one; an empty name keeps the store in memory only. Throws TFileError.
    explicit TFastIni(QString fileName = {}, TIniKind kind = TIniKind::Program);
    TFastIni(const TFastIni&) = delete;
    TFastIni& operator=(const TFastIni&) = delete;

    QString FileName;

    bool SectionExists(const QString& section) const;
    bool ValueExists(const QString& section, const QString& key) const;

    // The default when the key is missing or its text is not such a value.
    QString ReadString(const QString& section, const QString& key, const QString& def) const;
    int ReadInteger(const QString& section, const QString& key, int def) const;
    bool ReadBool(const QString& section, const QString& key, bool def) const;
    double ReadFloat(const QString& section, const QString& key, double def) const;
    // Bytes that were written as hexadecimal digits; empty when missing or damaged.
    QByteArray ReadBinaryStream(const QString& section, const QString& key) const;

    // Line breaks in names and values become blanks.
    void WriteString(const QString& section, const QString& key, const QString& value);
    void WriteInteger(const QString& section, const QString& key, int value);
    void WriteBool(const QString& section, const QString& key, bool value);
    void WriteFloat(const QString& section, const QString& key, double value);
    void WriteBinaryStream(const QString& section, const QString& key, QByteArrayView value);
    // The same with long ones, which are made when somebody wants them: UpdateFile(), on whatever thread, and
    // ReadBinaryStream(). For all others the value is empty. The function owns what it uses.
    using TStreamMaker = std::function<QByteArray()>;
    void WriteBinaryStream(const QString& section, const QString& key, TStreamMaker make);
    // A line as it stands, with or without a key.
    void WriteRawString(const QString& section, const QString& line);

    QStringList ReadSections() const;
    QStringList ReadSectionValues(const QString& section) const;  // its whole lines

    void EraseSection(const QString& section);
    void Clear();

    // Puts the store on the disk, all or nothing. Throws TFileError; the old file is whole then.
    void UpdateFile() const;

protected:
    // For a store that is still empty. Throws TFileError, and belongs to no file then.
    void ReadFile(QString fileName);

private:
    // A section by its name, or a line with its name in front.
    struct TItem {
        QByteArrayView Text = {};
        qsizetype NameSize = 0;                // -1: a line without a name
        const TStreamMaker* Stream = nullptr;  // what follows the text
        static constexpr qsizetype Removed = -2;

        QByteArrayView Name() const { return Text.first(std::max<qsizetype>(NameSize, 0)); }
        QByteArrayView Value() const { return Text.sliced(NameSize + 1); }
    };

    // Items in the order of writing, found by name. The last of a name is found first.
    template <class T>
    class TNamedList {
    public:
        T& Append(T item);
        T* Find(QByteArrayView name) const;
        void RemoveFound(T& item);
        template <class F>
        void ForEach(F&& work) const;
        qsizetype Count() const noexcept { return FCount; }

    private:
        mutable std::vector<T> FItems;
        qsizetype FCount = 0;  // without the removed ones
        // Made by searches in longer lists, for the first FIndexed items. Places are counted from 1; 0 means that there
        // is none.
        mutable QHash<QByteArrayView, qsizetype> FLast;
        mutable QHash<qsizetype, qsizetype> FEarlier;  // from an item to the one of the same name before it
        mutable qsizetype FIndexed = 0;
    };

    struct TSection : TItem {
        TNamedList<TItem> Lines;
    };

    static TItem LineItem(QByteArrayView line);
    void Parse(QByteArrayView text);
    const TItem* FindLine(const QString& section, const QString& key) const;
    TItem& AppendLine(const QString& section, QByteArray text);

    TIniKind FKind;
    std::deque<QByteArray> FTexts;  // UTF-8; what all names and values point into
    std::deque<TStreamMaker> FStreams;
    TNamedList<TSection> FSections;
};

// Write a value only when it differs from its default, so that files hold no more than what was changed. Return whether
// they wrote.
bool IniWriteIntegerIfNotDefault(TFastIni& ini, const QString& section, const QString& key, int value, int def);
bool IniWriteFloatIfNotDefault(TFastIni& ini, const QString& section, const QString& key, double value, double def);
bool IniWriteBoolIfNotDefault(TFastIni& ini, const QString& section, const QString& key, bool value, bool def);
bool IniWriteStringIfNotDefault(TFastIni& ini, const QString& section, const QString& key, const QString& value,
                                const QString& def);
