#include "ui/keys/SegmentEdit.h"

#include <algorithm>

#include "controls/Border.h"
#include "controls/DigitalKeyboardFrm.h"
#include "controls/EmiStringGrid.h"
#include "display/ViewProperties.h"
#include "foundation/NumericHelpers.h"
#include "foundation/TextConversions.h"
#include "foundation/Translate.h"
#include "instrument/Instrument.h"
#include "model/Range.h"
#include "model/SetterRules.h"
#include "ui/keys/KeyTools.h"

using namespace Qt::StringLiterals;

namespace {

// The next bandwidth of the table, whatever the size of the step.
void StepBandwidth(std::span<const int> table, double& hz, int rate) {
    const auto nearest = std::ranges::find(table, NearestEntry(table, ToInt(hz)));
    if (rate > 0 && nearest + 1 != table.end())
        hz = *(nearest + 1);
    else if (rate < 0 && nearest != table.begin())
        hz = *(nearest - 1);
}

}  // namespace

TSegmentEdit::TSegmentEdit(const TViewProperties& properties, QWidget* parent)
    : QFrame(parent), FProperties(properties) {
    setObjectName(u"SegmentEdit"_s);
    auto* const outer = new TBorder(this);
    auto* const inner = new TBorder(outer);
    outer->SetBorderWidth(2);
    inner->SetBorderWidth(2);
    inner->SetBorderDirection(bdDown);
    sgSegm = new TEmiStringGrid(inner);
    sgSegm->setObjectName(u"sgSegm"_s);
    sgSegm->setAccessibleName(TranslateText(u"Segment Table"_s));
    NestWidgets({this, outer, inner, sgSegm});
    setFocusProxy(sgSegm);
    sgSegm->SetCellAlign(Qt::AlignCenter);
    sgSegm->SetOnGetText([this](int column, int row) {
        if (column == 0) return QString::number(row);
        const TColumn& shown = FColumns[static_cast<size_t>(column - 1)];
        return shown.Text(shown.Get(row - 1));
    });
    sgSegm->OnClick.Set([this] { CellClicked(); });
    sgSegm->OnDblClick.Set([this] { OpenEditor(); });
    sgSegm->OnKeyPress.Set([this](QChar key) {
        if (key == u'\r' || key.isDigit() || key == u'-' || key == u'.' || key == u',') OpenEditor();
    });
}

int TSegmentEdit::GetSelectedSegment() const noexcept {
    return std::max(sgSegm->Row() - 1, 0);
}

void TSegmentEdit::BuildColumns() {
    TRange& range = *FRange;
    const TRangeSettings& settings = range.Settings();
    const auto frequency = [&](const QString& title, double (TRange::*get)(int) const,
                               void (TRange::*set)(int, double)) {
        FColumns.push_back({title, TQuantity::Hertz, [&range, get](int row) { return (range.*get)(row)*1e6; },
                            [&range, set](int row, double hz) { (range.*set)(row, hz * 1e-6); },
                            [](int, double& hz, int rate) { StepFrequency(hz, rate, 1); }, HertzText});
    };
    FColumns.clear();
    if (settings.SegmentCenterPriority) {
        frequency(u"Center"_s, &TRange::GetSegmentCenter, &TRange::SetSegmentCenter);
        frequency(u"Span"_s, &TRange::GetSegmentSpan, &TRange::SetSegmentSpan);
    } else {
        frequency(u"Start"_s, &TRange::GetSegmentStart, &TRange::SetSegmentStart);
        frequency(u"Stop"_s, &TRange::GetSegmentStop, &TRange::SetSegmentStop);
    }
    FColumns.push_back({u"Points"_s, TQuantity::Count, [&range](int row) { return range.GetSegmentPoints(row); },
                        [&range](int row, double count) { range.SetSegmentPoints(row, ToInt(count)); },
                        [&range](int row, double& count, int rate) {
                            count = Limit(ToInt(StepValue(count, rate, 1)), range.SegmentMinPoints(row),
                                          range.SegmentMaxPoints(row));
                        },
                        [](double count) { return QString::number(ToInt(count)); }});
    if (settings.SegmentListIFBW)
        FColumns.push_back(
            {u"IFBW"_s, TQuantity::Hertz, [&range](int row) { return range.GetSegmentIFBW(row); },
             [&range](int row, double hz) { range.SetSegmentIFBW(row, ToInt(hz)); },
             [&range](int, double& hz, int rate) { StepBandwidth(range.Instrument().SegmentIFBWTable(), hz, rate); },
             HertzText});
    if (settings.SegmentListPower)
        FColumns.push_back({u"Power"_s, TQuantity::Dbm, [&range](int row) { return range.GetSegmentPower(row); },
                            [&range](int row, double dbm) { range.SetSegmentPower(row, dbm); },
                            [&range](int, double& dbm, int rate) {
                                dbm = Limit(NextMultiple(dbm, rate), range.Settings().MinPower,
                                            range.Settings().MaxPower);
                            },
                            PowerText});
    if (settings.SegmentListDelay)
        FColumns.push_back(
            {u"Delay"_s, TQuantity::Seconds, [&range](int row) { return range.GetSegmentDelay(row) * 1e-3; },
             [&range](int row, double seconds) { range.SetSegmentDelay(row, seconds * 1e3); },
             [](int, double& seconds, int rate) { seconds = Limit(StepValue(seconds, rate, 5e-6), 0.0, 0.32); },
             TimeText});
}

void TSegmentEdit::SetRange(TRange& range) {
    FRange = &range;
    BuildColumns();
    QStringList titles{QString()};
    for (const TColumn& column : FColumns) titles += TranslateText(column.Title);

    sgSegm->BeginUpdate();
    sgSegm->setFont(QFont(FProperties.ButtonFontName(), FProperties.ButtonFontSize()));
    sgSegm->SetColCount(static_cast<int>(titles.size()));
    sgSegm->SetRowCount(range.GetSegmentCount() + 1);
    sgSegm->SetColTitles(titles);
    sgSegm->SetDefaultRowHeight(sgSegm->TextHeight(u"H"_s) + 6);
    sgSegm->SetDefaultColWidth(sgSegm->TextWidth(u"HHHHHHHHHH"_s) + 6);
    sgSegm->SetColWidths(0, sgSegm->TextWidth(u"HHH"_s) + 6);
    sgSegm->EndUpdate();
}

void TSegmentEdit::CellClicked() {
    const int row = sgSegm->Row(), column = sgSegm->Col();
    if (row == LastRow && column == LastColumn) OpenEditor();
    LastRow = row;
    LastColumn = column;
}

void TSegmentEdit::OpenEditor() {
    if (!FRange) return;
    const int row = GetSelectedSegment();
    const TColumn column = FColumns[static_cast<size_t>(sgSegm->Col() - 1)];
    TValueEntry entry;
    entry.Caption = TranslateText(column.Title);
    entry.Quantity = column.Quantity;
    entry.OnGetValue = [get = column.Get, row] { return get(row); };
    entry.OnSetValue = [set = column.Set, row](double value) { set(row, value); };
    entry.OnIncrement = [step = column.Step, row](double& value, int rate) { step(row, value, rate); };
    entry.DelayedIncrement = true;
    // Rows have no names: with another number of them this one may be another segment.
    entry.TargetAlive = [this, range = FRange, count = FRange->GetSegmentCount()] {
        return FRange == range && range->GetSegmentCount() == count;
    };
    OpenValueEditor(FProperties.UseDigitalPanel(), window(), sgSegm, sgSegm->CellRect(sgSegm->Col(), sgSegm->Row()),
                    Qt::white, std::move(entry));
}
