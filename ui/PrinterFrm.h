#pragma once

#include <QString>

class QWidget;
struct TMainModule;
struct TPageSetup;

// Lets a person choose the printer, or a PDF file, with its paper and the number of copies. `action` stands on the
// button that ends the dialog. False when cancelled; then nothing has changed.
bool AskPrinter(QWidget* owner, TMainModule& main, TPageSetup& setup, const QString& action);
