#include "foundation/RuntimeLibrary.h"

#include <dlfcn.h>

#include <QFile>
#include <algorithm>
#include <cstring>
#include <utility>

namespace {

QString NameHere(const QString& name) {
    static const std::pair<QString, QString> names[] = {
        {QStringLiteral("Visa32.dll"), QStringLiteral("libvisa.so")},
        {QStringLiteral("rsnrpz_32.dll"), QStringLiteral("librsnrpz.so")},
    };
    for (const auto& [old, present] : names)
        if (name.compare(old, Qt::CaseInsensitive) == 0) return present;
    return name;
}

}  // namespace

void TRuntimeLibrary::TUnload::operator()(void* library) const noexcept {
    dlclose(library);
}

bool TRuntimeLibrary::Bind(const QString& name, std::initializer_list<TEntryPoint> entryPoints) {
    FLibrary.reset(dlopen(QFile::encodeName(NameHere(name)).constData(), RTLD_NOW | RTLD_LOCAL));
    const auto find = [this](const TEntryPoint& entry) { return dlsym(FLibrary.get(), entry.Name); };
    if (FLibrary && !std::all_of(entryPoints.begin(), entryPoints.end(), find)) FLibrary.reset();
    for (const TEntryPoint& entry : entryPoints) {
        void* const address = FLibrary ? find(entry) : nullptr;
        std::memcpy(entry.Slot, &address, sizeof address);
    }
    return FLibrary != nullptr;
}
