#include "commands/Traces.h"

#include <gtest/gtest.h>

#include "commands/TraceData.h"
#include "tests/traces/Model.h"

namespace {

TEST(Traces, DataAndMemoryAreShownEachForItself) {
    using enum TTraceDisplay;
    TModel model;
    ShowMemory(model.Trace, true);
    EXPECT_EQ(model.Trace.Settings().TraceDisplay, Data) << "there is no memory yet";
    MemorizeTrace(model.Trace);
    const struct {
        TTraceDisplay Before, DataOn, DataOff, MemoryOn, MemoryOff;
    } cases[] = {
        {Data, Data, None, DataMemory, Data},
        {Memory, DataMemory, Memory, Memory, None},
        {DataMemory, DataMemory, Memory, DataMemory, Data},
        {None, Data, None, Memory, None},
    };
    for (const auto& [before, dataOn, dataOff, memoryOn, memoryOff] : cases) {
        const auto after = [&](void (*show)(TMeasurement&, bool), bool on) {
            model.Trace.SetTraceDisplay(before);
            show(model.Trace, on);
            return model.Trace.Settings().TraceDisplay;
        };
        EXPECT_EQ(after(ShowData, true), dataOn);
        EXPECT_EQ(after(ShowData, false), dataOff);
        EXPECT_EQ(after(ShowMemory, true), memoryOn);
        EXPECT_EQ(after(ShowMemory, false), memoryOff);
    }
}

TEST(Traces, FailSignsAreThoseOfAllTracesOfAllChannels) {
    TModel model;
    TRangeView& last = *model.Channels.ChannelView(8);
    SetTraceCount(last, 8);
    SetFailSigns(model.Channels, true);
    EXPECT_TRUE(model.Trace.Settings().ShowRippleFailSign);
    for (int i = 0; i < 8; ++i) EXPECT_TRUE(last.TraceList().GetItem(i)->Settings().ShowFailSign);
}

TEST(Traces, DataAreReadInPlaceWhereTheyAreSentAsTheyAre) {
    TModel model;
    model.SetTenPoints();
    model.Sweep(0.5, 1);
    const auto start = [](std::span<const double> numbers) { return static_cast<const void*>(numbers.data()); };
    EXPECT_EQ(start(FormattedData(model.Trace)), model.Trace.DisplayedValues().data());
    EXPECT_EQ(start(ComplexData(model.Trace)), model.Trace.Values().data());
}

}  // namespace
