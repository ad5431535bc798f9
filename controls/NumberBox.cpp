#include "controls/NumberBox.h"

#include <QKeyEvent>
#include <cmath>

#include "controls/ValueEntry.h"

namespace {

class TFormKeys : public QObject {
public:
    explicit TFormKeys(QWidget& form) : QObject(&form), FForm(form) { form.installEventFilter(this); }

    bool eventFilter(QObject* watched, QEvent* event) override {
        if (watched != &FForm || event->type() != QEvent::KeyPress) return false;
        auto* const box = qobject_cast<TNumberBox*>(FForm.focusWidget());
        switch (static_cast<QKeyEvent*>(event)->key()) {
            case Qt::Key_Return:
            case Qt::Key_Enter:
                if (box) FocusAfter(*box);
                return box != nullptr;
            case Qt::Key_Escape:
                if (box) box->UndoEdit();
                return true;
            default:
                return false;
        }
    }

private:
    static void FocusAfter(QWidget& widget) {
        for (QWidget* next = widget.nextInFocusChain(); next != &widget; next = next->nextInFocusChain()) {
            if (!next->isVisibleTo(next->window()) || !next->isEnabled() || !(next->focusPolicy() & Qt::TabFocus))
                continue;
            next->setFocus(Qt::TabFocusReason);
            return;
        }
    }

    QWidget& FForm;
};

}  // namespace

TNumberBox::TNumberBox(QWidget* parent, TQuantity quantity) : QLineEdit(parent), FQuantity(quantity) {}

std::optional<double> TNumberBox::Value() const {
    return TextToValue(text(), FQuantity);
}

void TNumberBox::SetText(const QString& text) {
    FKeptText = text;
    FKeptModified = false;
    setText(text);
}

void TNumberBox::UndoEdit() {
    setText(FKeptText);
    setModified(FKeptModified);
}

void TNumberBox::focusOutEvent(QFocusEvent* event) {
    QLineEdit::focusOutEvent(event);
    if (!Value()) return;
    FKeptText = text();
    FKeptModified = isModified();
}

double ReadNumberEdit(TNumberBox& box, bool absolute, bool focusBack) {
    std::optional<double> value = box.Value();
    if (!value) {
        box.UndoEdit();
        if (focusBack) box.setFocus();
        value = box.Value();
    }
    return absolute ? std::abs(value.value_or(0)) : value.value_or(0);
}

void InstallFormKeys(QWidget& form) {
    new TFormKeys(form);
}
