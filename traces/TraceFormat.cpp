#include "traces/TraceFormat.h"

namespace {

// Smith and polar charts: a tenth of the radius a division.
constexpr TFormatDefaults Chart{0, 10000, 0.1, 0.5, 5};

constexpr std::array<TFormatDefaults, TraceFormatCount> Defaults{{
    {-1000, 1000, 10, 0, 5},     // MLOG
    {-360, 360, 45, 0, 5},       // PHAS
    {-50000, 50000, 800, 0, 5},  // UPH
    {0, 10000, 10, 50, 5},       // GDEL
    {1, 10001, 1, 6, 5},         // SWR
    {-1000, 1000, 0.2, 0, 5},    // REAL
    {-1000, 1000, 0.2, 0, 5},    // IMAG
    {0, 10000, 0.1, 0.5, 5},     // MLIN
    Chart,
    Chart,
    Chart,
    Chart,  // SLIN, SLOG, SCOM, SMIT
    Chart,
    Chart,
    Chart,
    Chart,  // SADM, PLIN, PLOG, POL
}};

}  // namespace

const TFormatDefaults& FormatDefaults(TTraceFormat format) {
    return Defaults[static_cast<size_t>(format)];
}

TFormatList::TFormatList() {
    for (size_t i = 0; i < Defaults.size(); ++i)
        FFormats[i] = {Defaults[i].ScaleDiv, Defaults[i].RefValue, Defaults[i].RefPosition};
}

TFormat& TFormatList::GetFormat(TTraceFormat format) noexcept {
    return FFormats[static_cast<size_t>(format)];
}

const TFormat& TFormatList::GetFormat(TTraceFormat format) const noexcept {
    return FFormats[static_cast<size_t>(format)];
}
