#pragma once

#include <QObject>
#include <functional>

// The programs that a person has chosen for files and addresses.

// Opens a file, a web or a mail address. Throws TFileError when the desktop has no way to do that.
void OpenWithDesktop(const QString& target);

// Asks the desktop in the background whether it has a program for files of this type, such as "image/png". No answer
// comes after the end of `listener`.
void AskIfDesktopOpens(const QString& mimeType, QObject& listener, std::function<void(bool)> answer);
