#pragma once

#include <QLineEdit>
#include <optional>

#include "controls/ValueEntry.h"

// The entry line of the value editors. It takes whatever is typed or pasted, so that nothing becomes another number by
// what was left out, and shows in the warning colours what is none. "," is ".", and "-" a switch.
class TNumberLine : public QLineEdit {
    Q_OBJECT
public:
    TNumberLine(TQuantity quantity, QWidget* parent);

    // Shows a value, selected, so that typing replaces it.
    void ShowNumber(const QString& text);

    // Whether anybody typed since ShowNumber().
    bool Touched() const noexcept { return FTouched; }

    void Type(QChar character);          // at the caret
    void TypeText(const QString& text);  // in place of everything
    void Erase(bool everything);         // or the character before the caret, or what is selected
    void MarkWrong(bool wrong);          // until the text changes

    // The unit that `letters` behind the number and this key are; none if the key belongs to the number.
    std::optional<TTypedUnit> FindUnit(const QString& letters, const QKeyEvent& key) const;

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    bool IsOnTheWay() const;

    const TQuantity FQuantity;
    bool FTouched = false;
    // "-" has made a negative number positive. When digits replace that, they are typed with their own minus: "-5" is
    // -5, whatever stood there.
    bool FMinusBegins = false;
};
