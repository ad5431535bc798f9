#include "instrument/Instrument.h"

#include <gtest/gtest.h>

#include "foundation/FastIni.h"

TEST(TInstrument, KnowsTheLimitsOfEveryModel) {
    struct TCase {
        int Model;
        double MinFrequency, MaxFrequency, Step, IFAccuracy, IntermediateFrequency;
        double MinPower, MaxPower, DefaultPower;
        size_t ChannelBandwidths, SegmentBandwidths;
        int Widest, MaxPoints;
        double Overhead;
    };
    const TCase cases[] = {
        {0, 0.3, 1300, 1e-6, 3e-7, 5.037, -55, 3, -10, 12, 11, 30000, 16001, 0.0175},
        {1, 1, 1000, 1e-6, 0, 0, 0, 0, 0, 12, 11, 30000, 200001, 0},
        {2, 1, 1000, 1e-6, 0, 0, 0, 0, 0, 12, 11, 30000, 200001, 0},
        {3, 0.02, 4800, 1e-6, 5e-7, 0.3125, -55, 5, 0, 12, 11, 30000, 200001, 0.087},
        {4, 0.02, 3000, 1e-6, 5e-7, 0.3125, -55, 5, 0, 12, 11, 30000, 200001, 0.087},
        {5, 0.3, 1300, 1e-6, 3e-7, 5.037, -55, 3, -10, 12, 11, 30000, 16001, 0},
        {6, 0.009, 1300, 1e-6, 3e-7, 5.037, -55, 3, -10, 12, 11, 30000, 16001, 0.0175},
        {7, 200, 5500, 1e-6, 1e-6, 1.29, -20, 10, 10, 14, 14, 300000, 200001, 0.024},
        {8, 0.3, 1300, 1e-6, 3e-7, 5.037, -55, 3, -10, 12, 11, 30000, 16001, 0.0175},
        {9, 20, 9500, 1e-6, 1e-6, 1.29, -20, 10, 10, 14, 14, 300000, 200001, 0.024},
        {10, 200, 5500, 1e-6, 1e-6, 1.29, -20, 10, 10, 14, 14, 300000, 200001, 0.024},
        {11, 0.009, 1300, 1e-6, 3e-7, 5.037, -55, 3, -10, 12, 11, 30000, 16001, 0.0175},
    };
    for (const TCase& c : cases) {
        SCOPED_TRACE(c.Model);
        const TInstrument instrument(c.Model);
        EXPECT_DOUBLE_EQ(instrument.DeviceMinFrequency(), c.MinFrequency);
        EXPECT_DOUBLE_EQ(instrument.DeviceMaxFrequency(), c.MaxFrequency);
        EXPECT_DOUBLE_EQ(instrument.DeviceFrequencyStep(), c.Step);
        EXPECT_DOUBLE_EQ(instrument.Planner().Limits().IFAccuracy, c.IFAccuracy);
        EXPECT_DOUBLE_EQ(instrument.Planner().Limits().IntermediateFrequency, c.IntermediateFrequency);
        EXPECT_EQ(instrument.DeviceMinPower(), c.MinPower);
        EXPECT_EQ(instrument.DeviceMaxPower(), c.MaxPower);
        EXPECT_EQ(instrument.DeviceDefaultPower(), c.DefaultPower);
        EXPECT_EQ(instrument.ChannelIFBWTable().size(), c.ChannelBandwidths);
        EXPECT_EQ(instrument.ChannelIFBWTable().front(), 0);
        EXPECT_EQ(instrument.SegmentIFBWTable().size(), c.SegmentBandwidths);
        EXPECT_EQ(instrument.SegmentIFBWTable().front(), c.SegmentBandwidths == 14 ? 0 : 1);
        EXPECT_EQ(instrument.ChannelIFBWTable().back(), c.Widest);
        EXPECT_EQ(instrument.SegmentIFBWTable().back(), c.Widest);
        EXPECT_EQ(instrument.Device.MaxPoints(), c.MaxPoints);
        EXPECT_EQ(instrument.PointOverhead(), c.Overhead);
    }
}

TEST(TInstrument, BeginsWithTheModelOfTheSettings) {
    TFastIni settings;
    TDevice(9).SaveSettings(settings);
    EXPECT_EQ(TInstrument(settings).DeviceMaxFrequency(), 9500);
    TDevice(8).SaveSettings(settings);
    EXPECT_EQ(TInstrument(settings).SyntZM4800.Settings().SignalShift1, 130);
}

TEST(TQJSettings, BringsEveryValueIntoItsRange) {
    TQJSettings settings;
    settings.MinFrequency = -1;
    settings.MaxFrequency = 1e9;
    settings.PortSwitchDelay = 400000;
    settings.ConstantRF = 300;
    settings.ConstantAtt = -1;
    settings.CapShift = -21;
    settings.Validate();
    EXPECT_EQ(settings.MinFrequency, 10);
    EXPECT_EQ(settings.MaxFrequency, 10000);
    EXPECT_EQ(settings.PortSwitchDelay, 327600);
    EXPECT_EQ(settings.ConstantRF, 31);
    EXPECT_EQ(settings.ConstantAtt, 0);
    EXPECT_EQ(settings.CapShift, -20);
}

TEST(T6207Settings, BringsEveryValueIntoItsRange) {
    T6207Settings settings;
    settings.HeterodyneTolerance = 0;
    settings.Delay1 = 400;
    settings.RDivMin = -2000000000;
    settings.RDivMax = 10000;
    settings.Validate();
    EXPECT_EQ(settings.HeterodyneTolerance, 0.001);
    EXPECT_EQ(settings.Delay1, 327.6);
    EXPECT_EQ(settings.RDivMin, 1);
    EXPECT_EQ(settings.RDivMax, 8191);
}

TEST(T6207Settings, RestoresTheDefaultOfASingleRegister) {
    T6207Settings settings;
    settings.Register1 = settings.Register2 = 0;
    settings.SetRegisterDefault(1);
    settings.SetGeneralDefaults(3);
    EXPECT_EQ(settings.Register1, 0x70300029u);
    EXPECT_EQ(settings.Register2, 0u);
}
