#include "automation/Registration.h"

#include <QFile>
#include <QStandardPaths>

#include "bus/Names.h"
#include "foundation/Files.h"

using namespace Qt::StringLiterals;

namespace {

QString FileOf(const QString& service) {
    const QString data = QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation);
    return data + u"/dbus-1/services/"_s + service + u".service"_s;
}

// As a shell reads it; then as the file does, where a backslash stands for itself only when it is doubled.
QString Quoted(QString path) {
    for (const QChar special : u"\\\"$`"_s) path.replace(special, u'\\' + QString(special));
    return u'"' + path.replace(u'\\', u"\\\\"_s) + u'"';
}

}  // namespace

void RegisterProgram(const QString& program) {
    for (const QString& service : {ProgramService, AnalyzerService})
        WriteWholeFile(FileOf(service),
                       u"[D-BUS Service]\nName=%1\nExec=%2 /Automation\n"_s.arg(service, Quoted(program)).toUtf8());
}

void UnregisterProgram() {
    for (const QString& service : {ProgramService, AnalyzerService}) QFile::remove(FileOf(service));
}
