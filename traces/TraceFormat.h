#pragma once

#include <array>

#include "traces/TraceTypes.h"

// The scale of one display format, as the user set it.
struct TFormat {
    double ScaleDiv = 0;
    double RefValue = 0;
    int RefPosition = 0;  // divisions from the top
};

// The constants of a format: the bounds of its scale, and the scale that it begins with.
struct TFormatDefaults {
    double MinValue;  // of the reference
    double MaxValue;
    double LeastScaleDiv;
    double ScaleDiv;
    double RefValue;
    int RefPosition;
};
const TFormatDefaults& FormatDefaults(TTraceFormat format);

// The scales of all formats of a trace.
class TFormatList {
public:
    TFormatList();

    TFormat& GetFormat(TTraceFormat format) noexcept;
    const TFormat& GetFormat(TTraceFormat format) const noexcept;

private:
    std::array<TFormat, TraceFormatCount> FFormats;
};
