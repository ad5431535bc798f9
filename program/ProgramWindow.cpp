#include "program/ProgramWindow.h"

#include "foundation/Errors.h"
#include "foundation/Translate.h"

void TProgramWindow::SaveScreenImage(const QString& name) {
    throw TFileError(TranslateText(QStringLiteral("There is no picture for")) + u' ' + name);
}

QCoro::Task<> TProgramWindow::PrintScreenImage() {
    throw TFileError(TranslateText(QStringLiteral("There is no printer")));
}

TProgramWindow& NoProgramWindow() noexcept {
    static TProgramWindow none;
    return none;
}
