#pragma once

#include <QHash>
#include <QLocale>
#include <QString>
#include <QStringList>
#include <vector>

class QWidget;

// The short labels of the charts and keys, in the language in force. The name is the English text, unless noted.
struct TLabels {
    QString Start, Center, Stop, Span, Lin, Log, Cal, Segm, Pow, Volt;
    QString Off, Min, Max, ON, OFF;
    QString Dat, Mem, DataMem;  // "D&M"
    QString Pk, BW;
    QString dBm, dB, ms, Ohm, s;
    // Heads of the readouts, filled up with blanks: "mean  ", "s.dev ", "p-p   ", "gain  ", "slope ", "dev  ".
    QString Mean, SDev, PP, Gain, Slope, Dev;
    QString Cent, Low, High, Loss, Rej;  // "cent", "low", "high", "loss", "rej"
};

const TLabels& Labels() noexcept;

// Turns the English texts of the program into the user's language. Made before every other module, so that these
// already find translated texts; its end, the last act of the program, lets a restarted program begin. Only texts for
// people come here, never words of the remote interfaces or keys of files.
class TLangModule {
public:
    // The user's languages, best first, choose the built-in one: Russian when the program came with its dictionary,
    // else English.
    explicit TLangModule(const QStringList& userLanguages = QLocale::system().uiLanguages());
    ~TLangModule();
    TLangModule(const TLangModule&) = delete;
    TLangModule& operator=(const TLangModule&) = delete;

    // The translation of exactly this text, letter case and blanks included; the text itself when there is none.
    QString TranslateText(const QString& text) const;

    // Translates titles, captions and tool tips of a window and of all that is in it. Every form calls it once, when it
    // has been built. Entry boxes and table cells hold data and stay.
    void TranslateComponents(QWidget& form) const;

    // Looks for language files and puts the saved choice in force.
    void LoadLanguages();
    int GetLanguageCount() const noexcept { return static_cast<int>(FLanguages.size()); }
    QString GetLanguageName(int index) const;
    int ActiveLanguage() const noexcept { return FActiveLanguage; }  // -1: the built-in language
    bool IsBuiltIn() const noexcept { return FActiveLanguage == -1; }

    // Change and save the language; false when that is not possible, and nothing has changed then. Windows that are
    // open keep their texts until the program starts again.
    bool SelectLanguage(int index);
    bool SelectBuiltIn();

    // The user's own separators, for exports that ask for them.
    void SetSeparators(QChar decimal, QChar list) noexcept;
    QChar SavedDecimalSeparator() const noexcept { return FSavedDecimalSeparator; }
    QChar SavedListSeparator() const noexcept { return FSavedListSeparator; }

private:
    struct TLanguage {
        QString FileName;
        QString Name;
    };
    using TDictionary = QHash<QString, QString>;

    static TDictionary ReadLanguage(const QString& fileName, QString* name = nullptr);
    void Use(TDictionary dictionary, int index);
    static bool SaveChoice(const QString& fileName);  // empty: the built-in language

    std::vector<TLanguage> FLanguages;
    int FActiveLanguage = -1;
    TDictionary FDictionary;  // empty: English
    TDictionary FBuiltInDictionary;
    QChar FSavedDecimalSeparator = u'.';
    QChar FSavedListSeparator = u',';
};
