#include "scpi/Commands.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

// Commands whose part of the program is still to come, by how they begin. Clients get "Execution error" for them.
constexpr std::string_view Missing[] = {
    "SYSTem:COMMunicate:ECAL",
    "SENSe#:CORRection:COLLect:ECAL",
    "SENSe:CORRection:COLLect:ECAL",
};

TEST(Commands, DoWhatTheySayOrAreListedAsMissing) {
    std::vector<std::string_view> unused(std::begin(Missing), std::end(Missing));
    for (const auto subject : ScpiSubjects()) {
        for (const TCommandRow& row : subject) {
            if (row.Run) continue;
            const auto entry = std::ranges::find_if(
                Missing, [&row](std::string_view start) { return row.Pattern.starts_with(start); });
            EXPECT_NE(entry, std::end(Missing)) << row.Pattern;
            if (entry != std::end(Missing)) std::erase(unused, *entry);
        }
    }
    EXPECT_EQ(unused, std::vector<std::string_view>{}) << "no longer missing";
}

}  // namespace
