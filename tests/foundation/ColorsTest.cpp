#include "foundation/Colors.h"

#include <gtest/gtest.h>

namespace {

TEST(Colors, AreBlendedScaledGrayedAndInvertedByChannel) {
    const TColor white = 0xFFFFFF, color = MakeRGB(200, 100, 50);
    EXPECT_EQ(color, 0x3264C8u);
    EXPECT_EQ(MakeRGB(256, -1, 1), 0x01FF00u);
    EXPECT_EQ(BlendColors(white, 0, 127.5), 0x7F7F7Fu);
    EXPECT_EQ(BlendColors(white, 0, 300), white);
    EXPECT_EQ(BlendColors(white, 0, -5), 0u);
    EXPECT_EQ(ScaleColor(color, 1.5), MakeRGB(255, 150, 75));
    EXPECT_EQ(ScaleColor(color, 0.67), MakeRGB(134, 67, 33));
    EXPECT_EQ(GrayColor(MakeRGB(255, 0, 0)), MakeRGB(85, 85, 85));
    EXPECT_EQ(InvertColor(color), MakeRGB(55, 155, 205));
    EXPECT_EQ(InvertColor(0xFF000005), 0u) << "system color 5 is the white of window backgrounds";
    EXPECT_EQ(GetBlueValue(0xFF0000FF), 0) << "unknown system colors are black";
}

TEST(DefaultFormBounds, FillMostOfTheScreen) {
    for (const auto& [left, top, width, height] : {DefaultFormBounds(1920, 1080), DefaultFormBounds(0, 0)}) {
        EXPECT_EQ(left, 320);
        EXPECT_EQ(top, 135);
        EXPECT_EQ(width, 1280);
        EXPECT_EQ(height, 810);
    }
}

}  // namespace
