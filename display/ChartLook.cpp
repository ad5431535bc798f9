#include "display/ChartLook.h"

#include <QFontMetricsF>
#include <algorithm>
#include <cmath>

#include "controls/ControlLook.h"
#include "foundation/TextConversions.h"
#include "program/ViewProperties.h"

QFont ChartFont(int points, bool bold) {
    QFont font(QStringLiteral("DejaVu Sans Mono"));
    font.setStyleHint(QFont::Monospace);
    font.setPointSize(points);
    font.setBold(bold);
    const double advance = QFontMetricsF(font).horizontalAdvance(u'H');
    font.setLetterSpacing(QFont::AbsoluteSpacing, std::max(1.0, std::floor(advance + 0.5)) - advance);
    return font;
}

TColor TChartLook::Dim() const noexcept {
    return BlendColors(Font, Background, 160);
}

QFont TChartLook::ChartFont() const {
    return ::ChartFont(FontSize);
}

int TChartLook::LineHeight() const {
    return ::LineHeight(ChartFont());
}

int TChartLook::CharWidth() const {
    return std::max(1, RoundToInt(QFontMetricsF(ChartFont()).horizontalAdvance(u'H')));
}

TChartLook ScreenLook(const TViewProperties& properties) {
    TChartLook look;
    for (int i = 0; i < 8; ++i) {
        const size_t slot = static_cast<size_t>(i);
        look.Main[slot] = properties.MainColor(i);
        look.Aux[slot] = properties.AuxColor(i);
        look.Marker[slot] = properties.MarkerColor(i);
        look.MarkerAux[slot] = properties.MarkerAuxColor(i);
    }
    look.Limit = properties.LimitColor();
    look.LimitPass = properties.LimitPassColor();
    look.Background = properties.BackgroundColor();
    look.Grid = properties.GridColor();
    look.XAxis = properties.XAxisColor();
    look.Font = properties.FontColor();
    look.DataWidth = properties.DataWidth();
    look.MemoryWidth = properties.MemoryWidth();
    look.GridWidth = properties.GridWidth();
    look.FontSize = properties.FontSize();
    look.VVMFontSize = properties.VVMFontSize();
    look.ArgumentDigits = properties.ArgumentDigits();
    look.ValueDigits = properties.ValueDigits();
    look.VVMDigits = properties.VVMDigits();
    return look;
}

TChartLook PrintLook(const TViewProperties& properties, int mode, bool inverted) {
    TChartLook look = ScreenLook(properties);
    const auto forEachColor = [&look](auto change) {
        for (auto* colors : {&look.Main, &look.Aux, &look.Marker, &look.MarkerAux})
            for (TColor& color : *colors) color = change(color);
        for (TColor* color : {&look.Limit, &look.LimitPass, &look.Background, &look.Grid, &look.XAxis, &look.Font})
            *color = change(*color);
    };
    if (properties.InverseColor()) forEachColor(InvertColor);
    if (mode == 1) {
        forEachColor(GrayColor);
        for (size_t i = 0; i < 8; ++i) look.MarkerAux[i] = ScaleColor(look.Marker[i], 0.67);
    } else if (mode == 2) {
        look.Main.fill(0xFFFFFF);
        look.Marker.fill(0xFFFFFF);
        look.Aux.fill(0x808080);
        look.MarkerAux.fill(0xAAAAAA);
        look.Background = look.XAxis = 0;
        look.Grid = 0x808080;
        look.Font = look.Limit = look.LimitPass = 0xFFFFFF;
    }
    if (inverted != properties.InverseColor()) forEachColor(InvertColor);
    return look;
}
