#include "display/ChartLook.h"

#include <QFontMetricsF>
#include <algorithm>
#include <cmath>

#include "controls/ControlLook.h"
#include "foundation/TextConversions.h"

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
