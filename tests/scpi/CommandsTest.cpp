#include "scpi/Commands.h"

#include <gtest/gtest.h>

// Clients get "Execution error" for a command without a handler.
TEST(Commands, AllDoWhatTheySay) {
    for (const auto subject : ScpiSubjects())
        for (const TCommandRow& row : subject) EXPECT_TRUE(row.Run) << row.Pattern;
}
