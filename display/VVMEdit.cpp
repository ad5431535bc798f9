#include "display/VVMEdit.h"

#include <algorithm>

#include "controls/Border.h"
#include "controls/EmiStringGrid.h"
#include "controls/LangModule.h"
#include "display/ViewProperties.h"
#include "foundation/Translate.h"
#include "foundation/Units.h"
#include "traces/RangeView.h"

TVVMEdit::TVVMEdit(TViewProperties& properties, QWidget* parent)
    : QFrame(parent), FProperties(properties), OutterBorder(new TBorder(this)), InnerBorder(new TBorder(OutterBorder)) {
    setObjectName(QStringLiteral("VVMEdit"));
    OutterBorder->SetBorderWidth(2);
    InnerBorder->SetBorderWidth(2);
    InnerBorder->SetBorderDirection(bdDown);
    sgVVM = new TEmiStringGrid(InnerBorder);
    sgVVM->setObjectName(QStringLiteral("sgVVM"));
    sgVVM->setAccessibleName(TranslateText(QStringLiteral("Voltmeter")));
    sgVVM->SetOnGetText([this](int column, int row) { return CellText(column, row); });
    NestWidgets({this, OutterBorder, InnerBorder, sgVVM});
    setFocusProxy(sgVVM);
}

QString TVVMEdit::CellText(int column, int row) const {
    if (column == 0) return QString::number(row);
    const int reading = row - 1;
    if (!FView || reading >= static_cast<int>(FView->VVMTable().size())) return {};
    const double value = (FView->*FColumns[static_cast<size_t>(column - 1)].Value)(reading);
    return FormatValueWithUnit(FProperties.VVMDigits(), {}, value);
}

void TVVMEdit::UpdateTable(TRangeView& view) {
    const bool sameView = FView == &view;
    FView = &view;

    // A standing wave ratio has no phase.
    const TVVMFormat format = view.Settings().VVMFormat;
    const QString amplitudes[] = {QStringLiteral("LogMag, dB"), QStringLiteral("LinMag"), QStringLiteral("SWR"),
                                  QStringLiteral("Impedance, Ohm")};
    FColumns = {{amplitudes[static_cast<size_t>(format)], &TRangeView::VVMTableAmplitude}};
    if (format != TVVMFormat::SWR) FColumns.push_back({QStringLiteral("Phase, °"), &TRangeView::VVMTablePhase});
    if (view.VVMReferenceActive()) {
        FColumns.push_back({QStringLiteral("Relative"), &TRangeView::VVMTableRelAmplitude});
        if (format != TVVMFormat::SWR)
            FColumns.push_back({QStringLiteral("Rel. Phase, °"), &TRangeView::VVMTableRelPhase});
    }
    QStringList titles{QString()};
    for (const TColumn& column : FColumns) titles += TranslateText(column.Title);

    sgVVM->BeginUpdate();
    QFont font(FProperties.ButtonFontName(), FProperties.ButtonFontSize());
    font.setStyleHint(QFont::SansSerif);
    sgVVM->setFont(font);
    const int letter = sgVVM->TextWidth(QStringLiteral("H"));
    // A reading that is added stays in view when the last one was.
    const int count = static_cast<int>(view.VVMTable().size());
    const bool follow = sameView && count > FShownCount && SelectedRow() >= FShownCount - 1;
    sgVVM->SetColCount(static_cast<int>(titles.size()));
    sgVVM->SetRowCount(std::max(count + 1, 2));
    sgVVM->SetColTitles(titles);
    sgVVM->SetDefaultRowHeight(sgVVM->TextHeight(QStringLiteral("H")) + 4);
    sgVVM->SetDefaultColWidth(18 * letter + 6);
    sgVVM->SetColWidths(0, 4 * letter + 6);
    if (follow) sgVVM->SetCurrentCell(sgVVM->Col(), count);
    FShownCount = count;
    sgVVM->EndUpdate();
}

int TVVMEdit::SelectedRow() const noexcept {
    return std::max(sgVVM->Row() - 1, 0);
}
