#pragma once

#include <QLineEdit>
#include <optional>

#include "foundation/Units.h"

// An entry line for a number. It keeps the last text that the program set, or the last number that the user left in it,
// and can go back to it.
class TNumberBox : public QLineEdit {
    Q_OBJECT
public:
    explicit TNumberBox(QWidget* parent = nullptr, TQuantity quantity = TQuantity::Count);

    std::optional<double> Value() const;  // as it may be written with the unit of the quantity
    void SetText(const QString& text);
    void UndoEdit();

protected:
    void focusOutEvent(QFocusEvent* event) override;

private:
    const TQuantity FQuantity;
    QString FKeptText;
};

// The number in the box. If it isn't a number the box goes back to its last text, takes the
// focus again if asked to, and that text counts; 0 if that isn't one either. With `absolute` the magnitude.
double ReadNumberEdit(TNumberBox& box, bool absolute, bool focusBack);

// Keys of a form with number boxes: Enter in a box moves on to the next control; Escape undoes the entry in the box and
// never closes the form.
void InstallFormKeys(QWidget& form);
