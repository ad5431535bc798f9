#pragma once

#include "model/SettingKeys.h"
#include "traces/TraceSettings.h"

class TRange;

constexpr TBounds TimeBounds{-1e5, 1e5};  // s

// The settings that a memory freezes, in the sections of traces and of memories alike.
template <class TSettings, class F>
void ForEachFrozenSetting(TSettings& s, F visit) {
    const TTraceSettings def;
    visit(QStringLiteral("MeasMode"), s.MeasMode, def.MeasMode, TBounds{0, 9});
    visit(QStringLiteral("RPort"), s.RPort, def.RPort, TBounds{0, 3});
    visit(QStringLiteral("SPort"), s.SPort, def.SPort, TBounds{0, 1});
    visit(QStringLiteral("PhaseOffset"), s.PhaseOffset, def.PhaseOffset, AnyValue);
    visit(QStringLiteral("ElectricalDelay"), s.ElectricalDelay, def.ElectricalDelay, TBounds{-10, 10});
    visit(QStringLiteral("Smoothing"), s.Smoothing, def.Smoothing, AnyValue);
    visit(QStringLiteral("SmoAperture"), s.SmoAperture, def.SmoAperture, TBounds{0.01, 20});
    visit(QStringLiteral("Beta"), s.Beta, def.Beta, TBounds{0, 13});
    visit(QStringLiteral("EnableGating"), s.EnableGating, def.EnableGating, AnyValue);
    visit(QStringLiteral("GatingStart"), s.GatingStart, def.GatingStart, TimeBounds);
    visit(QStringLiteral("GatingStop"), s.GatingStop, def.GatingStop, TimeBounds);
    visit(QStringLiteral("GatingType"), s.GatingType, def.GatingType, TBounds{0, 1});
    visit(QStringLiteral("GatingShape"), s.GatingShape, def.GatingShape, TBounds{0, 3});
}

// After reading: old files hold no ports, or quantities that are gone, and those of another family of analyzers may
// name what this one does not measure.
void CheckParameter(TTraceSettings& settings, const TRange& range) noexcept;
