#include "instrument/Device.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QDir>
#include <QFile>

#include "foundation/Errors.h"
#include "foundation/Files.h"
#include "foundation/StartOptions.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class DeviceSettingsTest : public testing::Test {
protected:
    ~DeviceSettingsTest() override { QFile::remove(FFile); }

    void Store(const QByteArray& text) { WriteWholeFile(FFile, text); }

    const QString FFile = DataFolder(u"System") + QStringLiteral("Setup.dat");
};

}  // namespace

TEST_F(DeviceSettingsTest, SurviveARestart) {
    Store("[Menu]\r\nLanguage=RU\r\n");
    TDevice before;
    before.LoadSettings();
    before.SetModelIndex(9);
    before.SetDemoMode(true);
    before.SetAutoDetect(false);
    before.SetAnalyzerSerial(4000000000u);
    before.AutoSave = true;
    before.SetRemoteUSBEnable(true);
    before.SetRemoteUSBServerAddress(QStringLiteral("lab-3"));
    before.SetRemoteUSBServerPort(40000);
    before.SaveSettings();

    TDevice after;
    after.LoadSettings();
    EXPECT_EQ(after.ModelIndex(), 9);
    EXPECT_EQ(after.MaxPoints(), 200001);
    EXPECT_FALSE(after.ModelChanged());
    EXPECT_TRUE(after.DemoMode());
    EXPECT_FALSE(after.AutoDetect());
    EXPECT_EQ(after.AnalyzerSerial(), 4000000000u);
    EXPECT_TRUE(after.AutoSave);
    EXPECT_TRUE(after.RemoteUSBEnable());
    EXPECT_EQ(after.RemoteUSBServerAddress(), QStringLiteral("lab-3"));
    EXPECT_EQ(after.RemoteUSBServerPort(), 40000);

    // Defaults leave no keys, and the settings of others stay.
    TDevice().SaveSettings();
    const QByteArray text = ReadRegularFile(FFile);
    EXPECT_TRUE(text.contains("Language=RU"));
    EXPECT_FALSE(text.contains("ModelIndex") || text.contains("RemoteUSB"));
}

TEST_F(DeviceSettingsTest, TakeOnlyWhatMakesSense) {
    struct TCase {
        const char* Text;
        int ModelIndex, MaxPoints;
        bool DemoMode;
    };
    for (const TCase& test : {
             TCase{"ModelIndex=5", 5, 16001, false},
             TCase{"ModelIndex=2\nDemoMode=1", 0, 16001, true},  // nobody can drive this one
             TCase{"ModelIndex=12", 0, 16001, false},
             TCase{"ModelIndex=-1\nDemoMode=1\nDemoLocked=1", 0, 16001, false},
             TCase{"ModelIndex=3", 3, 200001, false},
         }) {
        SCOPED_TRACE(test.Text);
        Store(QByteArray("[Common]\n") + test.Text + "\n[RemoteUSB]\nRemoteUSBServerPort=70000\n");
        TDevice device;
        device.LoadSettings();
        EXPECT_EQ(device.ModelIndex(), test.ModelIndex);
        EXPECT_EQ(device.MaxPoints(), test.MaxPoints);
        EXPECT_EQ(device.DemoMode(), test.DemoMode);
        EXPECT_EQ(device.RemoteUSBServerPort(), 3315);
    }
}

TEST_F(DeviceSettingsTest, StartWithDefaultsWhenTheFileCannotBeRead) {
    ASSERT_TRUE(QDir().mkpath(FFile));
    QString reported;
    SetErrorReporter([&](const QString& text) { reported = text; });
    TDevice device;
    device.LoadSettings();
    SetErrorReporter({});
    EXPECT_FALSE(reported.isEmpty());
    EXPECT_EQ(device.ModelIndex(), 0);
    EXPECT_THROW(device.SaveSettings(), TFileError);
    QDir().rmdir(FFile);
}

// Else the first start could drive somebody else's analyzer.
TEST_F(DeviceSettingsTest, SerialNumberOfTheCommandLineNeedsNoFile) {
    ParseStartOptions({QStringLiteral("PELDO"), QStringLiteral("SerialNumber:1234")});
    TDevice device;
    device.LoadSettings();
    EXPECT_EQ(device.AnalyzerSerial(), 1234u);
    Store("[Common]\nAnalyzerSerial=5\n");
    device.LoadSettings();
    EXPECT_EQ(device.AnalyzerSerial(), 1234u);
    ParseStartOptions({});
}

TEST(Device, AsksForAConnectionWhenTheWantedInstrumentIsNotThere) {
    TDevice device;
    int asked = 0;
    const TListener onConnectWanted = device.OnConnectWanted.Listen([&] { ++asked; });
    device.SetAnalyzerSerial(7);  // not connected
    device.ConnectedSerial = 7;
    device.SetAnalyzerSerial(0);  // any is right
    device.SetAnalyzerSerial(7);  // the very one
    EXPECT_EQ(asked, 1);
    device.SetAnalyzerSerial(8);
    EXPECT_EQ(asked, 2);
    device.SetAutoDetect(false);
    device.SetAutoDetect(true);
    EXPECT_EQ(asked, 2);
    device.ConnectedSerial.reset();
    device.SetAutoDetect(false);
    device.SetAutoDetect(true);
    EXPECT_EQ(asked, 3);
}

TEST(Device, AcceptsTheFamilyOfItsModelOrAllThatItCanDrive) {
    const auto accepted = [](const TDevice& device) {
        std::vector<int> rows;
        for (int row = 0; row < 12; ++row)
            if (device.AcceptsRow(row)) rows.push_back(row);
        return rows;
    };
    TDevice device;
    EXPECT_THAT(accepted(device), ElementsAre(0, 3, 4, 5, 6, 7, 8, 9, 10, 11));
    device.SetModelFromFamily(5);
    EXPECT_THAT(accepted(device), ElementsAre(7, 9, 10));
    device.SetModelFromFamily(6);
    EXPECT_EQ(device.ModelIndex(), 7);
    device.SetModelFromFamily(0);
    EXPECT_THAT(accepted(device), ElementsAre(0, 5, 6, 8, 11));
    EXPECT_TRUE(device.ModelChanged());
}

TEST(Device, IntroducesItself) {
    TDevice device;
    device.ConnectedSerial = 123;
    const QString version = QStringLiteral(PELDO_VERSION).section(u'.', 0, 2);
    EXPECT_EQ(device.IdentificationText(),
              MakerName + QStringLiteral(", KESTRA ZM4800/1, 00000123, ") + version + QStringLiteral("/1.0"));
    EXPECT_EQ(device.ModelCaption(), QStringLiteral(" ZQR  KESTRA ZM4800/1 Network Analyzer  0.3-1300 MHz"));
    device.SetModelIndex(10);
    device.ConnectedSerial.reset();
    EXPECT_EQ(device.SerialNumber(), QStringLiteral("00000000"));
    EXPECT_EQ(device.HardwareRevision(), QStringLiteral("3.0"));
    EXPECT_EQ(device.AnalyzerTitle(), QStringLiteral("KQ3010 Network Analyzer"));
}
