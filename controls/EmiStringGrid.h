#pragma once

#include <QColor>
#include <QStringList>
#include <QTableView>
#include <functional>

#include "foundation/Slot.h"

// A table of texts with a title row and a title column. It never edits by itself: the frame around it opens an editor
// on the current cell when it is clicked or typed on. Cells are addressed (column, row) from 0, title cells included.
//
// The texts "_radiobutton_checked_", "_radiobutton_", "_checkbox_checked_" and "_checkbox_" are drawn as such boxes.
class TEmiStringGrid : public QTableView {
    Q_OBJECT
public:
    explicit TEmiStringGrid(QWidget* parent = nullptr);

    // A click on a data cell, or the keyboard, has set the current cell; a click fires also when it was current before.
    TSlot<> OnClick;
    TSlot<> OnDblClick;
    // Every typed character, and Enter as 13. An editor that is opened here starts with the character.
    TSlot<QChar> OnKeyPress;

    // For long tables: the texts of the data cells, and of row titles that were not set, asked for only when they are
    // painted.
    void SetOnGetText(std::function<QString(int column, int row)> getText);

    int ColCount() const noexcept;
    int RowCount() const noexcept;
    // At least one more than the title ones. The current cell is kept or limited; an open editor is cancelled, since
    // its row may now be another entry.
    void SetColCount(int count);
    void SetRowCount(int count);
    int FixedCols() const noexcept;
    int FixedRows() const noexcept;
    void SetFixedCols(int count);  // 0 or 1

    QString Cells(int column, int row) const;
    void SetCells(int column, int row, const QString& text);
    void SetColTitles(const QStringList& titles);  // into row 0, from column 0 on
    void TranslateTitles();

    // The current cell, never a title cell.
    int Col() const noexcept;
    int Row() const noexcept;
    void SetCurrentCell(int column, int row);

    void SetDefaultRowHeight(int height);  // sets all
    void SetDefaultColWidth(int width);    // sets all
    void SetColWidths(int column, int width);
    void SetCellAlign(Qt::Alignment alignment);

    // Where the cell is, in the coordinates of the grid; empty when it is scrolled out of view.
    QRect CellRect(int column, int row) const;
    int TextWidth(const QString& text) const;
    int TextHeight(const QString& text) const;

    // One repaint for a rebuild.
    void BeginUpdate();
    void EndUpdate();

protected:
    bool focusNextPrevChild(bool next) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void updateGeometries() override;

private:
    class TModel;
    class TTitles;
    class TCorner;
    class TCellPainter;

    void DrawCell(QPainter& painter, const QRect& place, const QString& text, bool title, bool current) const;
    void CancelEditor();

    TModel* FModel;
    TTitles* FColumnTitles;
    TTitles* FRowTitles;
    TCorner* FCorner;
    QStringList FColTitleTexts;
    const QColor FFixedColor;
    const QColor FDataColor;
    Qt::Alignment FCellAlign = Qt::AlignLeft | Qt::AlignVCenter;
    int FUpdates = 0;
};
