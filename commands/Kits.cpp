#include "commands/Kits.h"

#include "commands/Select.h"
#include "foundation/RemoteErrors.h"

namespace {

double UnitOf(TStdTerm term) {
    const bool si = term == &TCalStdValues::OffsetDelay || term == &TCalStdValues::OffsetLoss;
    return si ? 1 : InfoOf(term).EntryUnit;
}

}  // namespace

double KitTerm(const TCalStd& standard, TStdTerm term) {
    return standard.Value().*term / UnitOf(term);
}

void SetKitTerm(TCalStd& standard, TStdTerm term, double value) {
    standard.SetTerm(term, value * UnitOf(term));
}

void ImportKit(TCalKitsModule& kits, int n, const QString& name) {
    RefuseUnless(kits.Kits.ImportKit(KitSlot(kits, n), name));
}

void ExportKit(const TCalKitsModule& kits, int n, const QString& name) {
    kits.Kits.ExportKit(KitSlot(kits, n), name);
}
