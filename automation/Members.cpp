#include "automation/Members.h"

#include <QHash>
#include <QString>

#include "bus/ObjectTree.h"

using namespace Qt::StringLiterals;

namespace {

QHash<QString, const TMemberRow*> AllRows() {
    QHash<QString, const TMemberRow*> rows;
    for (const auto& subject : {CalculateMembers, MarkerMembers, DisplayMembers, FileMembers, StimulusMembers,
                                CorrectionMembers, CalibrationMembers, OffsetMembers, SystemMembers})
        for (const TMemberRow& row : subject()) {
            const QLatin1StringView name(row.Name.data(), static_cast<qsizetype>(row.Name.size()));
            rows.insert((name.startsWith("Application."_L1) ? u"PELDO."_s : u"PELDO.SCPI."_s) + name, &row);
        }
    return rows;
}

}  // namespace

const TMemberRow& FindMemberRow(const QString& interface, const TBusMember& member) {
    static const QHash<QString, const TMemberRow*> rows = AllRows();
    static constexpr TMemberRow none;
    const QString name = interface + u'.' + member.Name;
    return *rows.value(name, &none);
}
