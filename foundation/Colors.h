#pragma once

#include <cstdint>

// Colours as settings files and remote clients hold them: 0x00BBGGRR. One with bit 31 set names a colour of the system
// by its number; all functions turn it into its RGB value first.
using TColor = uint32_t;

TColor ColorToRGB(TColor color) noexcept;

// 0 to 255.
int GetRedValue(TColor color) noexcept;
int GetGreenValue(TColor color) noexcept;
int GetBlueValue(TColor color) noexcept;

// Of each argument only the low byte counts.
constexpr TColor MakeRGB(int red, int green, int blue) noexcept {
    return (static_cast<TColor>(red) & 255) | (static_cast<TColor>(green) & 255) << 8 |
           (static_cast<TColor>(blue) & 255) << 16;
}

// From color2 at factor 0 to color1 at factor 255.
TColor BlendColors(TColor color1, TColor color2, double factor) noexcept;
// Darker below 1, lighter above.
TColor ScaleColor(TColor color, double factor) noexcept;
TColor GrayColor(TColor color) noexcept;
TColor InvertColor(TColor color) noexcept;

// Where the main window opens first: two thirds of the screen's width and three quarters of its height, in the middle.
struct TWindowBounds {
    int Left = 0;
    int Top = 0;
    int Width = 0;
    int Height = 0;
};
// Without a screen, both 0, one of 1920 x 1080 is assumed.
TWindowBounds DefaultFormBounds(int screenWidth, int screenHeight) noexcept;
