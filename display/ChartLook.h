#pragma once

#include <QFont>
#include <QString>
#include <array>

#include "foundation/Colors.h"
#include "program/ChartFlags.h"

class TViewProperties;

// All colours, widths and fonts of one paint of a channel, as they are shown: those of the screen or of a screenshot.
struct TChartLook {
    // Of each trace of a channel; `Aux` for its memories.
    std::array<TColor, 8> Main{}, Aux{}, Marker{}, MarkerAux{};
    TColor Limit = 0, LimitPass = 0, Background = 0, Grid = 0, XAxis = 0, Font = 0;
    double DataWidth = 1, MemoryWidth = 1, GridWidth = 1;  // pixels
    int FontSize = 10, VVMFontSize = 16;                   // points
    int ArgumentDigits = 7, ValueDigits = 5, VVMDigits = 6;

    bool operator==(const TChartLook&) const = default;

    TColor Dim() const noexcept;  // for labels that must not stand out

    // Every character takes CharWidth, so columns line up and a text is as wide as it is long.
    QFont ChartFont() const;
    int LineHeight() const;
    int CharWidth() const;
    int StampHeight() const { return LineHeight() + 2; }  // the date line of a screenshot
};

// The monospaced font of the charts in any size, its characters a whole number of pixels wide.
QFont ChartFont(int points, bool bold = false);

// As the user has set it, for the screen.
TChartLook ScreenLook(const TViewProperties& properties);
// The same for a screenshot: full colours 0, grey scale 1, black and white 2. `inverted`: dark where the screen is
// light.
TChartLook PrintLook(const TViewProperties& properties, int mode, bool inverted);
