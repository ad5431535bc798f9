#include "display/VVMEdit.h"

#include <gtest/gtest.h>

#include "controls/EmiStringGrid.h"
#include "program/ViewProperties.h"
#include "tests/traces/Model.h"

namespace {

TEST(VVMEdit, ShowsReadingsAndSelectsNewOnes) {
    TModel model;
    TViewProperties properties;
    TVVMEdit table(properties);
    TEmiStringGrid& grid = *table.Grid;
    table.UpdateTable(model.View);
    EXPECT_EQ(grid.RowCount(), 2) << "an empty table has one empty row";
    EXPECT_EQ(table.SelectedRow(), 0);
    EXPECT_EQ(grid.Cells(1, 1), u"");
    EXPECT_EQ(grid.ColCount(), 3);

    for (const double value : {1.0, 0.1, 0.01}) {
        model.View.MemorizeVVMValue(value);
        table.UpdateTable(model.View);
    }
    EXPECT_EQ(table.SelectedRow(), 2);
    EXPECT_EQ(grid.Cells(0, 3), u"3");
    EXPECT_EQ(grid.Cells(1, 3).trimmed(), u"-40.0000");
    model.View.InsertVVMValue(2, 0.5);
    table.UpdateTable(model.View);
    EXPECT_EQ(table.SelectedRow(), 3) << "the last row must stay selected";

    model.View.SetVVMFormat(TVVMFormat::SWR);
    table.UpdateTable(model.View);
    EXPECT_EQ(grid.ColCount(), 2);
    EXPECT_EQ(grid.Cells(1, 0), u"SWR");
    model.View.SetVVMReference(0.5);
    table.UpdateTable(model.View);
    EXPECT_EQ(grid.ColCount(), 3);
}

}  // namespace
