#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

#include "instrument/DemoAnalyzer.h"
#include "tests/support/SimulatedHardware.h"

using testing::IsEmpty;
using testing::Not;

// The simulated hardware takes frames that are right, written by hand, and no others.

namespace {

// One synthesizer of the 6207 family: 320 MHz by 12, multiplied. Without a mixer.
void Put6207(TCmdRequest& frame, int byte, double f, int dividers) {
    const double multiple = f * (1 << (dividers & 3)) * 12 / 320 / (1 << (dividers >> 2 & 3));
    const double whole = std::floor(multiple);
    frame.SetWord(byte / 2, 12);
    frame.SetWord(byte / 2 + 1, static_cast<int>(whole));
    frame.SetU32(byte + 4, static_cast<uint32_t>(std::lround((multiple - whole) * (1 << 25)) - 1));
    frame.SetByte(byte + 9, dividers);
}

// One oscillator of the QJ family at `ratio` times its output, which code 15 of the dividers leaves undivided.
void PutQJ(TCmdRequest& frame, int byte, double f, double ratio, int divider, int band) {
    const double multiple = f * ratio * 13 / 2560;
    const double whole = std::floor(multiple);
    frame.SetU32(byte, static_cast<uint32_t>((multiple - whole) * 4294967295.0));
    frame.SetByte(byte + 4, static_cast<int>(whole));
    frame.SetByte(byte + 5, 1 << 3 | (divider < 15 ? 0x40 : 0) | (f >= 2200 ? 1 : 0));
    frame.SetByte(byte + 6, (divider & 15) % 15 | (ratio < 1 ? 0x80 : 0));
    frame.SetByte(byte + 7, band);
}

}  // namespace

TEST(SimulatedHardware, FollowsTheFramesOf6207) {
    const auto hardware = MakeSimulatedHardware(3, 1);
    TCmdRequest settings;
    settings.SetWord(0, FrameCode::ReceiverSettings);
    settings.SetWord(1, 14);
    hardware->TakeSettings(settings);
    // Dividers and multipliers as powers of two, prescaler, filter.
    const std::pair<double, int> points[] = {{2900, 0x30}, {1450, 0x71}, {4600, 0x14}};
    for (const auto& [f, dividers] : points) {
        TCmdRequest frame;
        Put6207(frame, 2, f, dividers);
        Put6207(frame, 14, f + 0.3125, dividers);
        const TTuning tuning = hardware->Tune(frame);
        EXPECT_NEAR(tuning.Source, f, 1e-5);
        EXPECT_NEAR(tuning.Received, f, 1e-5);
        EXPECT_NEAR(FrequencyOfFrame(frame, TModelKind::F6207), f, 1e-5);
        EXPECT_THAT(hardware->Complaints, IsEmpty());
        Put6207(frame, 2, f, dividers ^ 0x20);
        EXPECT_EQ(hardware->Tune(frame).Source, 0);
        EXPECT_THAT(std::exchange(hardware->Complaints, {}), Not(IsEmpty()));
    }
}

TEST(SimulatedHardware, FollowsTheFramesOfQJ) {
    const auto hardware = MakeSimulatedHardware(9, 1);
    struct TPoint {
        double F, Ratio;
        int Divider, Band;
    };
    const auto search = [&](const TCmdRequest& frame, int which) {
        TCmdRequest command;
        command.SetWord(0, FrameCode::VcoCalibration);
        command.SetByte(2, 1);
        command.SetByte(3, which);
        hardware->TakeSettings(command);
        int code = 0xFFFF;
        for (int tries = 0; code == 0xFFFF && tries < 10; ++tries) code = hardware->OscillatorCode(frame).value();
        command.SetByte(2, 0);
        hardware->TakeSettings(command);
        return code;
    };
    for (const auto& [f, ratio, divider, band] :
         {TPoint{4200, 1, 15, 2}, {1050, 4, 2, 2}, {8400, 0.5, 15, 2}, {6900, 1, 15, 7}}) {
        TCmdRequest frame;
        PutQJ(frame, 12, f, ratio, divider, band);
        PutQJ(frame, 2, f + 1.29, ratio, divider, band);
        frame.SetByte(11, 25);
        EXPECT_EQ(hardware->Tune(frame).Source, 0) << "no code yet";
        EXPECT_THAT(std::exchange(hardware->Complaints, {}), Not(IsEmpty()));

        frame.SetByte(20, search(frame, 0));
        frame.SetByte(10, search(frame, 1));
        const TTuning tuning = hardware->Tune(frame);
        EXPECT_NEAR(tuning.Source, f, 1e-5);
        EXPECT_NEAR(tuning.Received, f, 1e-5);
        EXPECT_NEAR(FrequencyOfFrame(frame, TModelKind::QJ), f, 1e-5);
        EXPECT_THAT(hardware->Complaints, IsEmpty());
    }
}
