#pragma once

#include "display/TableFrame.h"

class TRangeView;

// The table of stored voltmeter readings under the channels. Soft keys add, insert and remove rows.
class TVVMEdit : public TTableFrame {
    Q_OBJECT
public:
    explicit TVVMEdit(const TViewProperties& properties, QWidget* parent = nullptr);

    // Shows the readings of this channel. To be called when they, their format or the fonts have changed.
    void UpdateTable(const TRangeView& view);

private:
    TTable Readings() const;

    const TViewProperties& FProperties;
    const TRangeView* FView = nullptr;
    int FShownCount = 0;
};
