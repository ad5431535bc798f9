#pragma once

#include <QString>
#include <QStringList>
#include <functional>
#include <vector>

#include "foundation/Units.h"

// Where the lines of an axis stand and what is written at them: as a person would write it.

// The frequency exactly, to 0.1 Hz, in the unit that suits it: "2.4000005 GHz".
QString FrequencyText(double mhz);

// The values of a vertical axis at its `divisions` + 1 lines, from the top, all with the same decimals.
QStringList ValueLabels(double top, double perDivision, int divisions);

// Every how many lines there is room for a label; 0 if not even two of them fit.
int LabelStep(int divisions, int height, int lineHeight);

// A horizontal axis, in pixels from its left end.
struct TAxisLabel {
    int Left = 0;
    int Width = 0;
    QString Text;
    bool operator==(const TAxisLabel&) const = default;
};
struct TAxisMarks {
    std::vector<int> Lines;
    std::vector<TAxisLabel> Labels;
};
struct TStimulusAxis {
    double Begin = 0, End = 0;  // in the base unit of the table
    const TUnitTable& Units;
    bool Logarithmic = false;                        // frequencies only
    std::function<QString(double value)> ValueText;  // for the fixed grid
};
// Lines at round values.
TAxisMarks RoundMarks(const TStimulusAxis& axis, int width, int charWidth);
// Ten equal columns, with the values at the ends and in the middle.
TAxisMarks FixedMarks(const TStimulusAxis& axis, int width, int charWidth);
