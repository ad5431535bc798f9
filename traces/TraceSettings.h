#pragma once

#include <QString>

#include "traces/TraceTypes.h"

// All settings of a trace but its scales. A memory trace keeps a frozen copy.
struct TTraceSettings {
    TMeasMode MeasMode = TMeasMode::S11;
    int RPort = 0;  // receiver port 0..3
    int SPort = 0;  // source port 0..1

    double PhaseOffset = 0;               // degrees
    double ElectricalDelay = 0;           // s, -10..10
    TDataMath DataMath = TDataMath::Off;  // as chosen; what is in effect: TMeasurement::GetDataMath
    TTraceFormat TraceFormat = TTraceFormat::MLOG;
    TTraceDisplay TraceDisplay = TTraceDisplay::Data;
    bool ConversionOn = false;
    TConversionType ConversionType = TConversionType::Impedance;
    bool Smoothing = false;
    double SmoAperture = 1;  // % of the points, 0.01..20
    THoldType HoldType = THoldType::Off;

    bool EnableTransform = false;
    bool EnableGating = false;
    TResponseType ResponseType = TResponseType::Bandpass;
    double TransformStart = -1e-8;  // s
    double TransformStop = 1e-8;
    double GatingStart = -1e-8;
    double GatingStop = 1e-8;
    bool TimeCenterPriority = false;  // last entered as centre and span
    bool GatingCenterPriority = false;
    TGatingType GatingType = TGatingType::Bandpass;
    TGatingShape GatingShape = TGatingShape::Normal;
    double Beta = 6;  // Kaiser parameter, 0..13
    TMetricSystem MetricSystem = TMetricSystem::Seconds;
    TReflectionType ReflectionType = TReflectionType::RoundTrip;

    bool LimitTest = false;
    bool ShowLimit = false;
    bool ShowFailSign = false;
    bool RippleTest = false;
    bool ShowRippleLimit = false;
    bool ShowRippleFailSign = false;
    bool PeakLimitTest = false;
    bool ShowPeakLimit = false;
    bool ShowPeakLimitFailSign = false;

    // Analysis functions; not saved.
    QString FunctionType = QStringLiteral("PTP");
    bool FunctionDomainOn = false;
    double FunctionDomainStart = 0;  // internal stimulus unit
    double FunctionDomainStop = 0;
    double FunctionPeakExcursion = 3;  // response unit
    double FunctionTarget = 0;
    TPolarity FunctionPeakPolarity = TPolarity::Positive;
    TPolarity FunctionTargetTransition = TPolarity::Both;
};

// Stores what to measure and returns whether that has changed. Modes that name one quantity bring
// their own ports; a mode that does not exist changes nothing.
bool TakeParameter(TTraceSettings& settings, TMeasMode mode, int rport, int sport) noexcept;

// S-parameters alone can be calibrated and converted to impedances. One with equal ports is a reflection.
bool IsSParameter(const TTraceSettings& settings) noexcept;
