#pragma once

#include <QLineEdit>

// An entry line for a number. It keeps the last text that the program set, or the last number that the user left in it,
// and can go back to it.
class TNumberBox : public QLineEdit {
    Q_OBJECT
public:
    explicit TNumberBox(QWidget* parent = nullptr);

    void SetText(const QString& text);
    void UndoEdit();

protected:
    void focusOutEvent(QFocusEvent* event) override;

private:
    QString FKeptText;
};

// The number in the box, either separator allowed. If it isn't a number the box goes back to its last text, takes the
// focus again if asked to, and that text counts; 0 if that isn't one either. With `absolute` the magnitude.
double ReadNumberEdit(TNumberBox& box, bool absolute, bool focusBack);

// Keys of a form with number boxes: Enter in a box moves on to the next control; Escape undoes the entry in the box and
// never closes the form.
void InstallFormKeys(QWidget& form);
