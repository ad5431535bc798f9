#include <QFontMetrics>
#include <QPainter>
#include <algorithm>

#include "controls/ControlLook.h"
#include "controls/LangModule.h"
#include "display/ChartModel.h"
#include "display/ChartPainter.h"
#include "foundation/Translate.h"
#include "foundation/Units.h"
#include "traces/MeasureList.h"
#include "traces/Measurement.h"
#include "traces/RangeView.h"

void TChartPainter::PaintVoltmeterCaptions() {
    const int left = SideMargin();
    const int room = FSize.width() - 2 * left;
    const QString parameter = FView.GetVVMTypeName();
    const QString format = FView.GetVVMFormatCaption();
    if (FChartArea.height() < FCanvas.LineHeight + 2 || FCanvas.TextWidth(parameter) > room) return;
    DrawZone(Zones[ZoneVVMParameter], left, FChartArea.top() + 1, parameter);
    if (FCanvas.TextWidth(parameter) + FCanvas.CharWidth + FCanvas.TextWidth(format) > room) return;
    DrawZone(Zones[ZoneVVMFormat], RightOf(Zones[ZoneVVMParameter].Rect) + FCanvas.CharWidth, FChartArea.top() + 1,
             format);
}

void TChartPainter::PaintVoltmeterReading() const {
    const TVVMFormat format = FView.Settings().VVMFormat;
    const bool phase = format != TVVMFormat::SWR;
    const auto amplitudeText = [&](double value) {
        const QString unit = format == TVVMFormat::LogPhase    ? Labels().dB
                             : format == TVVMFormat::Impedance ? Labels().Ohm
                                                               : QString();
        return FormatValueWithUnit(FCanvas.Look.VVMDigits, unit, value);
    };
    const auto phaseText = [&](double value) {
        return FormatValueWithUnit(FCanvas.Look.VVMDigits, QStringLiteral("°"), value);
    };

    struct TRow {
        QString Text;
        bool Large;
    };
    std::vector<TRow> rows{{amplitudeText(FView.VVMAmplitude()), true}};
    if (phase) rows.push_back({phaseText(FView.VVMPhase()), true});
    if (FView.VVMReferenceActive()) {
        QString text = TranslateText(QStringLiteral("Ref")) + u' ' + amplitudeText(FView.VVMReferenceAmplitude());
        if (phase) text += QStringLiteral("  ") + phaseText(FView.VVMReferencePhase());
        rows.push_back({text, false});
    }

    const int side = SideMargin();
    const QRect room = FromEdges(side, FChartArea.top() + 1 + 2 * FCanvas.LineHeight, FSize.width() - side,
                                 BottomOf(FChartArea) - FCanvas.LineHeight);
    const auto fontOf = [&](const TRow& row, int points) {
        return row.Large ? ChartFont(2 * points, true) : ChartFont(points);
    };
    const auto sizeAt = [&](int points) {
        QSize size(0, 0);
        for (const TRow& row : rows) {
            const QFontMetrics metrics(fontOf(row, points));
            size = {std::max(size.width(), metrics.horizontalAdvance(row.Text)), size.height() + metrics.height()};
        }
        return size;
    };
    const auto fits = [&](QSize size) { return size.width() <= room.width() && size.height() <= room.height(); };
    constexpr int SmallestFont = 6;
    int points = FCanvas.Look.VVMFontSize;
    while (points > SmallestFont && !fits(sizeAt(points))) --points;
    while (!rows.empty() && !fits(sizeAt(points))) rows.pop_back();

    const QSize size = sizeAt(points);
    const int x = room.left() + (room.width() - size.width()) / 2;
    int y = room.top() + (room.height() - size.height()) / 2;
    for (const TRow& row : rows) {
        const QFont font = fontOf(row, points);
        const QFontMetrics metrics(font);
        FCanvas.Painter->setFont(font);
        FCanvas.Painter->setPen(
            ToQColor(row.Large ? ColorOf(FCanvas.Look.Main, FView.TraceList().Active()) : FCanvas.Look.Font));
        FCanvas.Painter->drawText(x, y + metrics.ascent(), row.Text);
        y += metrics.height();
    }
    FCanvas.Painter->setFont(FCanvas.Font);
}
