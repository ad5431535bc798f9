#pragma once

#include <QString>

#include "traces/TraceTypes.h"

class TMeasurement;

// What the settings of a trace are called by remote clients. Keywords may be longer than the names that are given back;
// letter case does not matter. One that does not exist throws the TAbortError behind it, or changes nothing.

QString ParameterName(const TMeasurement& trace);
void SetParameterByName(TMeasurement& trace, const QString& name);  // whole names only
QString FormatName(const TMeasurement& trace);
void SetFormatByName(TMeasurement& trace, const QString& name);  // 209
QString ConversionName(const TMeasurement& trace);
void SetConversionByName(TMeasurement& trace, const QString& name);  // 217
QString DataMathName(const TMeasurement& trace);
void SetDataMathByName(TMeasurement& trace, const QString& name);  // 210
QString TransformTypeName(const TMeasurement& trace);
void SetTransformTypeByName(TMeasurement& trace, const QString& name);
QString TransformStimulusName(const TMeasurement& trace);
void SetTransformStimulusByName(TMeasurement& trace, const QString& name);
QString TimeDomainUnitName(const TMeasurement& trace);
void SetTimeDomainUnitByName(TMeasurement& trace, const QString& name);  // 224
QString GatingShapeName(const TMeasurement& trace);
void SetGatingShapeByName(TMeasurement& trace, const QString& name);  // 218
QString GatingTypeName(const TMeasurement& trace);
void SetGatingTypeByName(TMeasurement& trace, const QString& name);  // 219
QString ReflectionTypeName(const TMeasurement& trace);
void SetReflectionTypeByName(TMeasurement& trace, const QString& name);  // 219

// The same on the screen.
QString ParameterCaption(const TMeasurement& trace);
QString FormatCaption(TTraceFormat format);            // not translated yet
QString ConversionCaption(const TMeasurement& trace);  // empty while nothing is converted
QString DataMathCaption(const TMeasurement& trace);
