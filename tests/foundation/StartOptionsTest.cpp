#include "foundation/StartOptions.h"

#include <gtest/gtest.h>

#include "tests/support/Support.h"

namespace {

TEST(StartOptions, AreFoundAnywhereInTheCommandLine) {
    const struct {
        const char* Line;
        bool Hidden, Quiet, Enable, Disable, MessageOff;
        int Port;
        uint32_t Serial;
    } cases[] = {
        {"PELDO", false, false, false, false, false, 5025, 0},
        {"PELDO /Automation", false, true, false, false, false, 5025, 0},
        {"PELDO InvisibleMode SerialNumber:4000000000", true, true, false, false, false, 5025, 4000000000},
        {"PELDO /EnableSocket:5030x /DisableSocket", false, false, true, true, false, 5030, 0},
        {"PELDO EnableSocket: /restartmessage:off", false, false, true, false, true, 5025, 0},
        {"PELDO EnableSocket:0 /restartmessage:OFF SerialNumber:0", false, false, false, false, false, 0, 0},
        {"PELDO EnableSocket:70000 SerialNumber:99999999999", false, false, true, false, false, 5025, 0},
        {"PELDO invisiblemode serialnumber:5", false, false, false, false, false, 5025, 0},
    };
    for (const auto& c : cases) {
        ParseStartOptions(QString::fromUtf8(c.Line).split(u' '));
        const TStartOptions& options = StartOptions();
        EXPECT_EQ(options.HiddenMode, c.Hidden) << c.Line;
        EXPECT_EQ(options.QuietStart, c.Quiet) << c.Line;
        EXPECT_EQ(options.EnableSocketRequested, c.Enable) << c.Line;
        EXPECT_EQ(options.DisableSocketRequested, c.Disable) << c.Line;
        EXPECT_EQ(options.RestartMessageOff, c.MessageOff) << c.Line;
        EXPECT_EQ(options.CommandLineSocketPort, c.Port) << c.Line;
        EXPECT_EQ(options.CommandLineSerial, c.Serial) << c.Line;
        EXPECT_EQ(options.CommandLineSerialGiven, c.Serial != 0) << c.Line;
    }
    ParseStartOptions({});
}

}  // namespace
