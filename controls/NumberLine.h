#pragma once

#include <QLineEdit>

#include "foundation/Units.h"

// The entry line of the value editors: takes nothing but a number, with "," for "." and "-" as a switch. A unit of the
// quantity may stand behind a text that is pasted or set.
class TNumberLine : public QLineEdit {
    Q_OBJECT
public:
    TNumberLine(TQuantity quantity, QWidget* parent);

    // Shows a value, selected, so that typing replaces it.
    void ShowNumber(const QString& text);

    // Whether anybody typed since ShowNumber().
    bool Touched() const noexcept { return FTouched; }

    // A digit, ".", ",", "-" or the "E" of an exponent, as if typed. Returns whether it is one of them, also when it
    // has no place in the number.
    bool Type(QChar character);

    // Replaces everything, as if typed.
    void TypeText(const QString& text);

    // The character before the caret, what is selected, or everything.
    void Erase(bool everything);

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    bool FTouched = false;
    // "-" has made a negative number positive. When digits replace that, they are typed with their own minus: "-5" is
    // -5, whatever stood there.
    bool FMinusBegins = false;
};
