#pragma once

#include <QRect>
#include <vector>

// How the channels share the window, and the graphs of a channel its chart. Both choose among the same layouts; the
// last one is for channels alone.
constexpr int ChannelLayoutCount = 10;
constexpr int GraphLayoutCount = 9;

// The places of a layout, row by row. One that does not exist is a single place.
int LayoutPlaceCount(int layout) noexcept;
std::vector<QRect> LayoutPlaces(int layout, const QRect& area);
