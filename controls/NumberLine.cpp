#include "controls/NumberLine.h"

#include <QKeyEvent>
#include <QValidator>
#include <utility>

#include "controls/ValueEntry.h"

using namespace Qt::StringLiterals;

namespace {

constexpr qsizetype LongestNumber = 15;

// Lets through what is or may become a number, and so keeps pasted texts out.
class TNumberValidator : public QValidator {
public:
    TNumberValidator(TQuantity quantity, QObject* parent) : QValidator(parent), FQuantity(quantity) {}

    State validate(QString& input, int& position) const override {
        input.replace(u',', u'.');
        while (!input.isEmpty() && input.front().isSpace()) {
            input.remove(0, 1);
            position = std::max(0, position - 1);
        }
        while (!input.isEmpty() && input.back().isSpace()) input.chop(1);
        position = std::min(position, static_cast<int>(input.size()));
        if (TextToValue(input, FQuantity)) return Acceptable;
        // "", "-", "." and "1E" on the way to a number.
        return TextToValue(input + u'0', FQuantity) ? Intermediate : Invalid;
    }

private:
    TQuantity FQuantity;
};

}  // namespace

TNumberLine::TNumberLine(TQuantity quantity, QWidget* parent) : QLineEdit(parent) {
    setInputMethodHints(Qt::ImhFormattedNumbersOnly);
    setValidator(new TNumberValidator(quantity, this));
    connect(this, &QLineEdit::textEdited, this, [this] { FTouched = true; });
}

void TNumberLine::ShowNumber(const QString& text) {
    setText(text);
    // The caret in front: a narrow cell shows the leading digits.
    setSelection(static_cast<int>(text.size()), static_cast<int>(-text.size()));
    FTouched = false;
}

bool TNumberLine::Type(QChar character) {
    const QString rest = hasSelectedText() ? QString(text()).remove(selectionStart(), selectionLength()) : text();
    const QString sign = std::exchange(FMinusBegins, false) && rest.isEmpty() ? QStringLiteral("-") : QString();
    if (character >= u'0' && character <= u'9') {
        if (rest.size() < LongestNumber) insert(sign + character);
    } else if (character == u'.' || character == u',') {
        if (!rest.contains(u'.')) insert(sign + u'.');
    } else if (character.toUpper() == u'E') {
        // Dropped in the middle, 2E9 would become 29.
        if (!rest.isEmpty() && rest.back().isDigit() && !rest.contains(u'E') && cursorPosition() == text().size())
            insert(u"E"_s);
    } else if (character == u'-' && !hasSelectedText() && text().endsWith(u'E')) {
        insert(u"-"_s);
    } else if (character == u'-') {
        const int position = cursorPosition();
        const int shift = text().startsWith(u'-') ? -1 : 1;
        const bool whole = selectedText() == text();
        const bool butSign = shift < 0 && selectedText() == text().mid(1);
        setText(shift < 0 ? text().mid(1) : u'-' + text());
        setCursorPosition(std::max(0, position + shift));
        // What was to be replaced still is, but for the sign.
        if (whole || butSign) setSelection(shift > 0 ? 1 : 0, static_cast<int>(text().size()));
        FMinusBegins = whole && shift < 0;
    } else {
        return false;
    }
    FTouched = true;
    return true;
}

void TNumberLine::TypeText(const QString& text) {
    setText(text);
    FTouched = true;
}

void TNumberLine::Erase(bool everything) {
    if (everything)
        clear();
    else
        backspace();
    FTouched = true;
}

void TNumberLine::keyPressEvent(QKeyEvent* event) {
    const QString typed = event->text();
    const bool command = event->modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier);
    if (!command && typed.size() == 1 && typed.front().isPrint()) {
        event->setAccepted(Type(typed.front()));
    } else {
        QLineEdit::keyPressEvent(event);
    }
}
