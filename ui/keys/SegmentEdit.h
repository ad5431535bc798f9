#pragma once

#include <QFrame>
#include <QString>
#include <functional>
#include <vector>

#include "foundation/Units.h"

class TEmiStringGrid;
class TRange;
class TViewProperties;

// The segment table under the charts: a row for each segment, a column for each of its settings. A second click on a
// cell, Enter or a typed digit opens the editor of its value, which goes straight to the range. Soft keys add and
// delete rows.
class TSegmentEdit : public QFrame {
    Q_OBJECT
public:
    explicit TSegmentEdit(const TViewProperties& properties, QWidget* parent = nullptr);

    // Shows the table of this range. To be called when it or the fonts have changed.
    void SetRange(TRange& range);
    int GetSelectedSegment() const noexcept;

    TEmiStringGrid* sgSegm;  // takes the focus

private:
    struct TColumn {
        QString Title;
        TQuantity Quantity;
        std::function<double(int row)> Get;
        std::function<void(int row, double value)> Set;
        std::function<void(int row, double& value, int rate)> Step;
        QString (*Text)(double value);
    };

    void BuildColumns();
    void OpenEditor();
    void CellClicked();

    const TViewProperties& FProperties;
    TRange* FRange = nullptr;
    std::vector<TColumn> FColumns;  // behind that of the numbers
    int LastRow = 0;
    int LastColumn = 0;
};
