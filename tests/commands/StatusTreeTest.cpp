#include "commands/StatusTree.h"

#include <gtest/gtest.h>

#include "foundation/Errors.h"

namespace {

TEST(StatusTree, FailedLimitTestSetsTheStatusByte) {
    TStatusTree tree;
    uint8_t statusByte = 0;
    const TListener onStatusBits = tree.OnStatusBits.Listen([&](uint8_t bits, bool set) {
        statusByte = static_cast<uint8_t>(set ? statusByte | bits : statusByte & ~bits);
    });
    tree.LimitChannelRegister(1).SetEnable(8);
    tree.QuestionableLimitRegister().SetEnable(0xFFFF);
    tree.QuestionableRegister().SetEnable(0x400);

    const uint16_t failures[] = {0, 8};
    tree.UpdateLimitStatus(failures, {});
    EXPECT_EQ(tree.LimitChannelRegister(1).Condition(), 8);
    EXPECT_EQ(tree.QuestionableLimitRegister().Condition(), 4);
    EXPECT_EQ(tree.QuestionableRegister().Condition(), 0x400);
    EXPECT_EQ(statusByte, 0x08);

    tree.UpdateLimitStatus({}, {});
    EXPECT_EQ(tree.LimitChannelRegister(1).Condition(), 0) << "a channel that isn't shown passes its tests";
    EXPECT_EQ(tree.LimitChannelRegister(1).Event(), 8) << "events stay until they are cleared";
    EXPECT_EQ(statusByte, 0x08);

    tree.ClearStatus();
    EXPECT_EQ(tree.QuestionableRegister().Event(), 0);
    EXPECT_EQ(tree.QuestionableRegister().Condition(), 0);
    EXPECT_EQ(statusByte, 0);
    EXPECT_THROW(tree.LimitChannelRegister(14), TAbortError);
}

TEST(StatusTree, TransitionFiltersSelectEvents) {
    TStatusTree tree;
    TSCPIRegisters& operation = tree.OperationRegister();
    operation.SetPositiveTransition(0x20);
    operation.SetNegativeTransition(0x10);
    tree.UpdateOperationStatus(false, true);
    EXPECT_EQ(operation.Condition(), 0x10);
    EXPECT_EQ(operation.Event(), 0);
    tree.UpdateOperationStatus(true, false);
    EXPECT_EQ(operation.Condition(), 0x20);
    EXPECT_EQ(operation.Event(), 0x30);

    operation.SetEnable(0x20);
    tree.PresetStatus();
    EXPECT_EQ(operation.Enable(), 0);
    EXPECT_EQ(operation.PositiveTransition(), 0xFFFF);
    EXPECT_EQ(operation.NegativeTransition(), 0);
    EXPECT_EQ(operation.Event(), 0x30) << "a preset must keep events and conditions";
    EXPECT_EQ(operation.Condition(), 0x20);
}

}  // namespace
