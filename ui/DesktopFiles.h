#pragma once

#include <QString>

class TVxlSpeedButton;

// The programs that a person has chosen for files and addresses.

// Opens a file, a web or a mail address. Throws TFileError when the desktop has no way to do that.
void OpenWithDesktop(const QString& target);

// Enables the key when the desktop has a program for files of this type, such as "image/png". Asks it in the
// background.
void EnableIfDesktopOpens(TVxlSpeedButton& key, const QString& mimeType);
