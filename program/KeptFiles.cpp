#include "program/KeptFiles.h"

#include "foundation/Errors.h"
#include "foundation/FastIni.h"

void TKeptFiles::Put(std::shared_ptr<const TFastIni> file) {
    const std::lock_guard access(FAccess);
    const QString path = file->FileName;
    FFiles[path] = std::move(file);
}

std::vector<TKeptFiles::TFailure> TKeptFiles::Write() {
    const std::lock_guard writing(FWriting);
    std::unique_lock access(FAccess);
    std::map<QString, std::shared_ptr<const TFastIni>> left;
    std::vector<TFailure> failures;
    while (!FFiles.empty()) {
        auto file = FFiles.extract(FFiles.begin());
        access.unlock();
        try {
            file.mapped()->UpdateFile();
        } catch (const TFileError& error) {
            failures.push_back({file.key(), error.Text});
            left.insert(std::move(file));
        }
        access.lock();
    }
    FFiles.merge(left);
    return failures;
}
