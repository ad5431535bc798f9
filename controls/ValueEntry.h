#pragma once

#include <QString>
#include <functional>
#include <optional>

#include "foundation/Units.h"

// What the entry of a number needs, whether it happens in place or on the keypad.
struct TValueEntry {
    QString Caption;  // title of the keypad, name for screen readers
    // The units that may be typed behind the number, and the unit keys of the keypad.
    TQuantity Quantity = TQuantity::Number;
    std::function<double()> OnGetValue;
    std::function<void(double)> OnSetValue;
    // Changes the value by `rate` steps. Without it there is no stepping.
    std::function<void(double& value, int rate)> OnIncrement;
    bool DelayedIncrement = false;  // a stepped value is applied when the stepping ends
    // False once the edited trace, marker or row is gone: the entry is dropped. Always alive while empty.
    std::function<bool()> TargetAlive;
};

// The text in which a value is offered for editing: "1.5G" for 1.5 GHz, "10u" for 10 us, plain numbers for the rest.
QString ValueToText(double value, TQuantity quantity);

// What was typed or pasted, as a value: a number as people and programs write it, and perhaps one of the quantity's
// units in any letter case: "800mhz", "-20 dBm", "5 dB/Div". Nothing if it isn't a finite number, has another unit, or
// can hardly be meant in the unit of the field. `unit` is what a number without one is in.
std::optional<double> TextToValue(QStringView text, TQuantity quantity, double unit = 1);

// One step of every frequency entry: a tenth of the decade, at least `least` Hz.
void StepFrequency(double& hertz, int rate, double least = 0.01) noexcept;

// The number in `text` times a unit. A power of ten costs no rounding: 1.001 kHz are 1001 Hz exactly.
std::optional<double> TextTimesUnit(QStringView text, double unit);

// What the letters behind a number stand for.
struct TTypedUnit {
    double Factor = 1;       // of the number
    bool IsCertain = false;  // whatever letters follow; "m" may go on to "mm"
};

// The beginning of a unit's name is enough, and so is its multiplier letter in either alphabet. Nothing if the quantity
// has no such unit.
std::optional<TTypedUnit> FindUnit(QStringView letters, TQuantity quantity);

// "/", "*" and "+" of the numeric keypad are k, M, G or, where the units are small ones, m, u, n.
std::optional<TTypedUnit> FindKeypadUnit(QChar sign, TQuantity quantity);

// While a grid reports a typed character, the editor that is opened meanwhile takes it as its first input.
class TTypedCharacter {
public:
    explicit TTypedCharacter(QChar character) noexcept;
    ~TTypedCharacter();
    TTypedCharacter(const TTypedCharacter&) = delete;
    TTypedCharacter& operator=(const TTypedCharacter&) = delete;

    static QChar Take() noexcept;  // null if nothing was typed, or it has been taken
};
