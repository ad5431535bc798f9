#include "display/TableFrame.h"

#include "program/ViewProperties.h"

TTableFrame::TTableFrame(const QString& name, const QString& caption, const TViewProperties& properties,
                         std::function<TTable()> table, QWidget* parent)
    : TTableEdit(name, caption, std::move(table), parent), FProperties(properties) {}

QFont TTableFrame::TableFont() const {
    return {FProperties.ButtonFontName(), FProperties.ButtonFontSize()};
}

bool TTableFrame::UseDigitalPanel() const {
    return FProperties.UseDigitalPanel();
}
