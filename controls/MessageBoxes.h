#pragma once

#include <QMessageBox>
#include <QString>

// Texts in the user's language.
struct TQuestion {
    QString Text;
    QString Caption;
    QMessageBox::Icon Icon = QMessageBox::Information;
    QMessageBox::StandardButtons Buttons = QMessageBox::Ok;
    QMessageBox::StandardButton Default = QMessageBox::Ok;
};

// Asks and waits for the answer. A program that runs hidden shows nothing and answers `Default`; so does one that is
// about to end. Only keys and menus ask, remote commands never do.
int AskUser(const TQuestion& question);

// True for an explicit Yes only.
bool AskYesNo(const QString& caption, const QString& text);

// From now on failures that reach the event loop are shown in one box over this window, which does not block the
// program. Undone by SetErrorReporter({}).
void ShowErrors(QWidget& window, const QString& caption = QStringLiteral("Error"));
