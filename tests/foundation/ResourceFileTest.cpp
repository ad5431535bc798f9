#include "foundation/ResourceFile.h"

#include <gtest/gtest.h>

#include "foundation/Files.h"
#include "tests/support/Support.h"

namespace {

TEST(ResourceFile, ReadsLinesOfBothEncodingsIndependently) {
    const QByteArray data("\xFE\xFF\0A\0\r\0\n\0\r\0\n\0B\0", 15);
    RegisterResource(QStringLiteral("Dictionary"), data);
    TResourceFile resource(QStringLiteral("DICTIONARY"));
    QString text;
    EXPECT_EQ(resource.ReadLine(text), 1);
    EXPECT_EQ(text, QStringLiteral("A"));
    EXPECT_EQ(resource.ReadLine(text), 1);
    EXPECT_EQ(text, QStringLiteral("B"));
    EXPECT_EQ(resource.ReadLine(text), 0) << "a single byte at the end isn't a line";
    EXPECT_EQ(resource.ReadAnsiLine(text), 5);
}

TEST(ResourceFile, AFileInTheDataFolderReplacesTheCompiledInData) {
    const QString name = QStringLiteral("Emulation");
    RegisterResource(name, "built in");
    WriteWholeFile(DataFolder(u"Resources") + QStringLiteral("emulation"), "1\n\n2");
    TResourceFile resource(name);
    QString text;
    EXPECT_EQ(resource.ReadAnsiLine(text), 1);
    EXPECT_EQ(resource.ReadAnsiLine(text), 1);
    EXPECT_EQ(text, QStringLiteral("2"));
    EXPECT_EQ(resource.ReadAnsiLine(text), 0);
}

}  // namespace
