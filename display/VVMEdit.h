#pragma once

#include <QFrame>
#include <QString>
#include <vector>

class TBorder;
class TEmiStringGrid;
class TRangeView;
class TViewProperties;

// The table of stored voltmeter readings under the channels. Soft keys add, insert and remove rows.
class TVVMEdit : public QFrame {
    Q_OBJECT
public:
    explicit TVVMEdit(TViewProperties& properties, QWidget* parent = nullptr);

    // Shows the readings of this channel. To be called when they, their format or the fonts have changed.
    void UpdateTable(TRangeView& view);
    int SelectedRow() const noexcept;  // the reading that the soft keys mean, at least 0

    TEmiStringGrid* sgVVM;  // takes the focus

private:
    QString CellText(int column, int row) const;

    struct TColumn {
        QString Title;
        double (TRangeView::*Value)(int reading) const;
    };

    TViewProperties& FProperties;
    TRangeView* FView = nullptr;
    TBorder* OutterBorder;
    TBorder* InnerBorder;
    std::vector<TColumn> FColumns;  // behind that of the numbers
    int FShownCount = 0;
};
