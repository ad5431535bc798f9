#include "bus/Names.h"

#include <algorithm>

QString InstanceService(qint64 process) {
    return ProgramService + QStringLiteral(".instance") + QString::number(process);
}

QString InterfaceOf(QStringView path, const QString& program) {
    QString name = program;
    for (const QStringView part : path.tokenize(u'/', Qt::SkipEmptyParts))
        if (!std::ranges::all_of(part, [](QChar c) { return c.isDigit(); })) (name += u'.') += part;
    return name == program ? program + QStringLiteral(".Application") : name;
}
