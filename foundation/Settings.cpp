#include "foundation/Settings.h"

#include <QFileInfo>

#include "foundation/Errors.h"
#include "foundation/Files.h"

TSettings::TSettings() : FNew(!QFileInfo::exists(SettingsFile())) {
    try {
        ReadFile(SettingsFile());
    } catch (const TFileError& error) {
        ReportError(error.Text);
    }
}
