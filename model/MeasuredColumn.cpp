#include "model/MeasuredColumn.h"

std::span<const TComplex> MeasuredColumn(const TFPoints& points, TMeasMode mode, int r, int s) noexcept {
    switch (mode) {
        case TMeasMode::S11:
        case TMeasMode::S21:
        case TMeasMode::SPorts:
            return points.Result.Column(r, s);
        case TMeasMode::A:
        case TMeasMode::B:
        case TMeasMode::TPorts:
            return points.Raw.Column(r, s);
        case TMeasMode::R:
        case TMeasMode::RPort:
            return points.Aux[static_cast<size_t>(s)];
        case TMeasMode::Power:
            break;
    }
    return {};
}
