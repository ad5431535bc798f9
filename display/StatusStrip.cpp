#include <algorithm>

#include "controls/LangModule.h"
#include "display/AxisLabels.h"
#include "display/DrawingPlane.h"
#include "display/ViewProperties.h"
#include "foundation/TextConversions.h"
#include "foundation/Translate.h"
#include "foundation/Units.h"
#include "model/Range.h"
#include "traces/RangeView.h"

namespace {

QString PowerText(double dbm) {
    return TUnits::FormatWithUnit(0, Units().PowerDbmUnits, dbm);
}

QString CorrectionText(const TRangeView& view) {
    const QString power = view.GetPowerCorrectionCaption();
    return power.isEmpty() ? view.GetCorrectionCaption() : view.GetCorrectionCaption() + u' ' + power;
}

QString BandwidthText(const TRange& range) {
    return FrequencyText(range.Settings().CommonIFBW * 1e-6);
}

// Cut to so many characters, with a sign that it was.
QString Shortened(const QString& text, int length) {
    return text.size() <= length ? text : text.left(std::max(length - 1, 0)) + u'…';
}

}  // namespace

void TDrawingPlane::PaintTitle() {
    if (FTitleLines == 0) return;
    const int left = 2 * FCharWidth + 1;
    const int right = FSize.width() - left;
    const int room = (right - left) / FCharWidth;
    QStringList lines;
    if (IsVoltmeter())
        lines += QString(FView.Settings().MeasCaption).replace(u'\\', u' ');
    else
        for (int i = 0; i < FTitleLines; ++i) lines += FView.TitleLine(i);
    qsizetype longest = 0;
    for (const QString& line : lines) longest = std::max(longest, line.size());
    const int width = std::min(static_cast<int>(longest), room) * FCharWidth;

    TClickZone& zone = FZones[ZoneTitle];
    // A title without text can still be clicked.
    zone.Rect = width < 1 || IsVoltmeter() ? QRect(left, 1, right - left, FLineHeight)
                                           : QRect(FSize.width() / 2 - width / 2, 1, width, FTitleLines * FLineHeight);
    int y = 1;
    for (const QString& line : lines) {
        const QString text = Shortened(line, room);
        DrawHoverText(FSize.width() / 2 - TextWidth(text) / 2, y, text, FLook.Font, zone.Hover);
        y += FLineHeight;
    }
}

TDrawingPlane::TStripItem TDrawingPlane::AveragingItem() const {
    const TRangeSettings& settings = FRange.Settings();
    if (!settings.AverageEnabled) return {};
    return {QString::number(FRange.AverageCounter()) + u'/' + QString::number(settings.AverageFactor), nullptr};
}

// As many of the items as have room, the first ones first, with even gaps.
void TDrawingPlane::PaintStripItems(const std::vector<TStripItem>& items, int left, int right, bool endsAtRight) {
    std::vector<const TStripItem*> drawn;
    for (const TStripItem& item : items)
        if (!item.Text.isEmpty()) drawn.push_back(&item);
    const auto gaps = [&] { return static_cast<int>(drawn.size()) + (endsAtRight ? 0 : 1); };
    const auto widths = [&] {
        int sum = 0;
        for (const TStripItem* item : drawn) sum += TextWidth(item->Text);
        return sum;
    };
    while (!drawn.empty() && widths() + gaps() * FCharWidth >= right - left) drawn.pop_back();
    if (drawn.empty()) return;
    const int gap = RoundToInt(static_cast<double>(right - left - widths()) / gaps());
    int x = left;
    for (const TStripItem* item : drawn) {
        x += gap;
        const int y = FSize.height() - FLineHeight;
        if (item->Zone)
            DrawZone(*item->Zone, x, y, item->Text, FLook.Font);
        else
            DrawText(x, y, item->Text, FLook.Font);
        x += TextWidth(item->Text);
    }
}

void TDrawingPlane::PaintStatusStrip() {
    if (FSize.height() < 2 * FLineHeight) return;
    const TRangeSettings& settings = FRange.Settings();
    const bool power = settings.SweepMode == TSweepMode::POW;
    const bool segments = settings.SweepMode == TSweepMode::SEGM;
    const bool center = !segments && (power ? settings.PowerCenterPriority : settings.FreqCenterPriority);
    const bool hidden = FProperties.Flags.DisableFrequencyLabel;
    const auto frequency = [hidden](double mhz) { return hidden ? QString() : FrequencyText(mhz); };

    QString start, stop;
    if (power) {
        start = PowerText(center ? FRange.GetCenterPower() : settings.MinPower);
        stop = PowerText(center ? FRange.GetPowerSpan() : settings.MaxPower);
    } else if (segments) {
        start = frequency(FRange.GetSegmentStart(0));
        stop = frequency(FRange.GetSegmentStop(FRange.GetSegmentCount() - 1));
    } else {
        start = frequency(center ? FRange.GetCenterFrequency() : settings.MinFrequency);
        stop = frequency(center ? FRange.GetFrequencySpan() : settings.MaxFrequency);
    }
    QString startLabel = center ? Labels().Center : Labels().Start;
    QString stopLabel = center ? Labels().Span : Labels().Stop;

    const int left = 2 * FCharWidth + 1;
    const int right = FSize.width() - left;
    const int y = FSize.height() - FLineHeight;
    int itemsLeft = left;
    int itemsRight = right;
    const int values = TextWidth(start) + TextWidth(stop);
    const bool valuesFit = !start.isEmpty() && values + FCharWidth <= right - left;
    if (valuesFit) {
        const bool labelsFit = values + TextWidth(startLabel) + TextWidth(stopLabel) + 3 * FCharWidth <= right - left;
        int startX = left;
        if (labelsFit) {
            DrawZone(FZones[ZoneStartLabel], left, y, startLabel, FLook.Font);
            startX = RightOf(FZones[ZoneStartLabel].Rect) + FCharWidth;
        }
        const int stopX = right - TextWidth(stop);
        DrawZone(FZones[ZoneStartValue], startX, y, start, FLook.Font);
        DrawZone(FZones[ZoneStopValue], stopX, y, stop, FLook.Font);
        itemsLeft = RightOf(FZones[ZoneStartValue].Rect) + FCharWidth;
        itemsRight = stopX - FCharWidth;
        if (labelsFit) {
            DrawZone(FZones[ZoneStopLabel], stopX - FCharWidth - TextWidth(stopLabel), y, stopLabel, FLook.Font);
            itemsRight = FZones[ZoneStopLabel].Rect.left() - FCharWidth;
        }
    }

    const auto sweepType = [&]() -> QString {
        switch (settings.SweepMode) {
            case TSweepMode::LIN:
                return Labels().Lin;
            case TSweepMode::LOG:
                return Labels().Log;
            case TSweepMode::Service:
                return Labels().Cal;
            case TSweepMode::SEGM:
                return Labels().Segm;
            case TSweepMode::POW:
                return Labels().Pow;
            case TSweepMode::VVM:
                break;
        }
        return {};
    };
    const int points = segments ? FRange.GetSegmentPointsTotal() : FRange.GetPoints();
    const QString bandwidth = segments && settings.SegmentListIFBW ? QString() : BandwidthText(FRange);
    QString level = PowerText(settings.OutputPower);
    if (power) level = frequency(settings.FixedFreq);
    if (segments && settings.SegmentListPower) level.clear();
    PaintStripItems({{CorrectionText(FView), &FZones[ZoneCorrection]},
                     {sweepType(), &FZones[ZoneSweepType]},
                     {QString::number(points), &FZones[ZonePoints]},
                     {bandwidth, &FZones[ZoneIFBW]},
                     {level, &FZones[ZonePower]},
                     AveragingItem()},
                    itemsLeft, itemsRight, false);
}

void TDrawingPlane::PaintVoltmeterStrip() {
    if (FSize.height() < 2 * FLineHeight) return;
    const TRangeSettings& settings = FRange.Settings();
    int left = 2 * FCharWidth + 1;
    const int right = FSize.width() - left;
    const QString frequency =
        FProperties.Flags.DisableFrequencyLabel ? QString() : FrequencyText(settings.VVMFrequency);
    if (!frequency.isEmpty() && TextWidth(frequency) <= right - left) {
        DrawZone(FZones[ZoneVVMFrequency], left, FSize.height() - FLineHeight, frequency, FLook.Font);
        left = RightOf(FZones[ZoneVVMFrequency].Rect) + FCharWidth;
    }
    PaintStripItems({{CorrectionText(FView), &FZones[ZoneCorrection]},
                     {TranslateText(QStringLiteral("Voltmeter")), &FZones[ZoneSweepType]},
                     {BandwidthText(FRange), &FZones[ZoneIFBW]},
                     {IsVVMSourceOn() ? PowerText(settings.OutputPower) : TranslateText(QStringLiteral("RF Off")),
                      &FZones[ZoneVVMPower]},
                     AveragingItem()},
                    left, right, true);
}
