#include "ui/DesktopFiles.h"

#include <QProcess>

#include "controls/VxlSpeedButton.h"
#include "foundation/Errors.h"
#include "foundation/Translate.h"

using namespace Qt::StringLiterals;

void OpenWithDesktop(const QString& target) {
    if (!QProcess::startDetached(u"xdg-open"_s, {target}))
        throw TFileError(TranslateText(u"No program opens"_s) + u' ' + target);
}

void EnableIfDesktopOpens(TVxlSpeedButton& key, const QString& mimeType) {
    auto* const question = new QProcess(&key);
    const auto answer = [&key, question] {
        key.SetEnabled(!question->readAllStandardOutput().trimmed().isEmpty());
        question->deleteLater();
    };
    QObject::connect(question, &QProcess::finished, &key, Guarded(answer));
    QObject::connect(question, &QProcess::errorOccurred, &key, Guarded([=](QProcess::ProcessError error) {
                         if (error == QProcess::FailedToStart) answer();  // nothing else comes then
                     }));
    question->start(u"xdg-mime"_s, {u"query"_s, u"default"_s, mimeType}, QProcess::ReadOnly);
}
