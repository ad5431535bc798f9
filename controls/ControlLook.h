#pragma once

#include <QColor>
#include <QFont>
#include <QPalette>
#include <QRectF>
#include <QString>
#include <QStringList>
#include <vector>

#include "foundation/Colors.h"

class QPainter;

// Colours, sizes and text of the program's own controls: one look that does not depend on the desktop's theme and stays
// readable at every font size. Sizes are logical pixels.

// For the soft-key panel, the status bar, the table frames and the keypad. Besides the usual meanings: `Link` values
// and marks, `BrightText` on `ToolTipBase` warnings.
const QPalette& PanelPalette();

// The stored form of colours, and back.
QColor ToQColor(TColor color);
TColor ToTColor(const QColor& color);

// Height of a line of text, at least 1: also where no font is installed.
int LineHeight(const QFont& font);

// The same font in another size.
QFont ScaledFont(const QFont& font, qreal factor);

// Black or white, whichever can be read on it.
QColor TextColorOn(const QColor& background);

// One line of text. When it is too wide it is drawn narrower, at most to 85 %; when that is not enough, cut with "…".
void DrawFitted(QPainter& painter, const QRectF& place, const QString& text, const QFont& font,
                Qt::Alignment alignment);
// Whether DrawFitted shows the whole text; otherwise the control offers it as its tool tip.
bool FitsWhole(const QString& text, const QFont& font, qreal width);

// The text itself when it fits, else two lines, broken at the blank that makes the longer one shortest.
QStringList WrapCaption(const QString& text, const QFont& font, qreal width);

// A caption in parts: factors such as C1·10⁻²⁷ are written "C1_10`cf" and drawn with raised digits. A text without a
// backtick is one part.
struct TCaptionRun {
    QString Text;
    bool Raised = false;
    bool operator==(const TCaptionRun&) const = default;
};
std::vector<TCaptionRun> DecodeCaption(const QString& caption);

// The same as one text, for screen readers.
QString ReadableCaption(const QString& caption);

// The round mark of one choice among several, or a box to tick; the frame in the colour of the pen.
void DrawMark(QPainter& painter, QPointF center, qreal size, bool round, bool checked);

// One line with the caption in the middle, its raised parts raised.
void DrawCaption(QPainter& painter, const QRectF& place, const QString& caption, const QFont& font);
