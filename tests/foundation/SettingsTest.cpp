#include "foundation/Settings.h"

#include <gtest/gtest.h>

#include <QDir>

#include "foundation/Errors.h"
#include "foundation/Files.h"

namespace {

using namespace Qt::StringLiterals;

TEST(Settings, RecognizeTheFirstStartAndKeepAnUnreadableFile) {
    QDir(DataFolder(u"System")).removeRecursively();
    {
        TSettings settings;
        EXPECT_TRUE(settings.IsNew());
        settings.WriteInteger(u"Menu"_s, u"Language"_s, 3);
        settings.UpdateFile();
    }
    const TSettings later;
    EXPECT_FALSE(later.IsNew());
    EXPECT_EQ(later.ReadInteger(u"Menu"_s, u"Language"_s, 0), 3);

    QFile::remove(SettingsFile());
    ASSERT_TRUE(QDir().mkpath(SettingsFile()));
    QString reported;
    SetErrorReporter([&](const QString& text) { reported = text; });
    TSettings unreadable;
    SetErrorReporter({});
    EXPECT_FALSE(reported.isEmpty());
    EXPECT_FALSE(unreadable.IsNew());
    unreadable.WriteInteger(u"Menu"_s, u"Language"_s, 4);
    unreadable.UpdateFile();
    EXPECT_TRUE(QDir(SettingsFile()).exists());
    QDir(DataFolder(u"System")).removeRecursively();
}

}  // namespace
