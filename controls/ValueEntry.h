#pragma once

#include <QString>
#include <functional>
#include <optional>

// What the entry of a number needs, whether it happens in place or on the keypad.
struct TValueEntry {
    QString Caption;   // title of the keypad, name for screen readers
    int UnitKind = 5;  // unit keys of the keypad: TDigitalKeyboardFrm
    std::function<double()> OnGetValue;
    std::function<void(double)> OnSetValue;
    // Changes the value by `rate` steps. Without it there is no stepping.
    std::function<void(double& value, int rate)> OnIncrement;
    bool UseSuffixes = true;        // show "1.5G", not 1500000000
    bool DelayedIncrement = false;  // a stepped value is applied when the stepping ends
    bool BigValue = true;           // frequencies, counts, levels; off for times and distances
    // False once the edited trace, marker or row is gone: the entry is dropped. Always alive while empty.
    std::function<bool()> TargetAlive;
};

// The text in which a value is offered for editing: 12 significant digits of big values, else 8.
QString ValueToText(double value, bool useSuffixes, bool bigValue);

// What was typed as a number: "," is a point, a multiplier letter may end it. None when it is no finite number.
std::optional<double> TextToValue(QStringView text);

// `text` times a power of ten, with one rounding only: 1.001k is 1001 exactly.
std::optional<double> TextToValue(QStringView text, int exponent);

// The power of ten that a multiplier key stands for, letters of both alphabets included. "/", "*" and "+" of the
// numeric keypad mean k, M, G for big values and m, u, n for others.
std::optional<int> MultiplierExponent(QChar key, bool bigValue);

// While a grid reports a typed character, the editor that is opened meanwhile takes it as its first input.
class TTypedCharacter {
public:
    explicit TTypedCharacter(QChar character) noexcept;
    ~TTypedCharacter();
    TTypedCharacter(const TTypedCharacter&) = delete;
    TTypedCharacter& operator=(const TTypedCharacter&) = delete;

    static QChar Take() noexcept;  // null when there is none, or when it has been taken
};
