#include "commands/Handlers.h"
#include "scpi/Commands.h"
#include "scpi/Session.h"
#include "traces/TraceNames.h"

using namespace ParamSpecs;

namespace {

// Times cross in seconds, or in the metres or feet that the trace shows.
template <void (TMeasurement::*Set)(double)>
void SetTime(TDeviceFunctions& session) {
    OfActiveTrace<[](TMeasurement& trace, double time) { (trace.*Set)(trace.TimeFromSI(time)); }>(session);
}
template <double (TMeasurement::*Get)() const>
void AnswerTime(TDeviceFunctions& session) {
    OfActiveTrace<[](TMeasurement& trace) { return trace.TimeToSI((trace.*Get)()); }>(session);
}

constexpr TCommandRow Rows[] = {
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:CENTer", {Seconds}, SetTime<&TMeasurement::SetGateCenter>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:CENTer?", {}, AnswerTime<&TMeasurement::GetGateCenter>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:SHAPe",
     {Word("MAXimum|WIDE|NORMal|MINimum")},
     OfActiveTrace<&SetGatingShapeByName>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:SHAPe?", {}, OfActiveTrace<&GatingShapeName>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:SPAN", {Seconds}, SetTime<&TMeasurement::SetGateSpan>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:SPAN?", {}, AnswerTime<&TMeasurement::GetGateSpan>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:STARt", {Seconds}, SetTime<&TMeasurement::SetGateStart>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:STARt?", {}, AnswerTime<&TMeasurement::GetGateStart>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:STATe", {Boolean}, OfActiveTrace<&TMeasurement::SetGatingOn>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:STATe?", {}, OfActiveTrace<Setting<&TTraceSettings::EnableGating>>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:STOP", {Seconds}, SetTime<&TMeasurement::SetGateStop>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:STOP?", {}, AnswerTime<&TMeasurement::GetGateStop>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME[:TYPE]", {Word("BPASs|NOTCh")}, OfActiveTrace<&SetGatingTypeByName>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME[:TYPE]?", {}, OfActiveTrace<&GatingTypeName>},
    {"CALCulate#[:SELected]:TRANsform:TIME:CENTer", {Seconds}, SetTime<&TMeasurement::SetTDCenter>},
    {"CALCulate#[:SELected]:TRANsform:TIME:CENTer?", {}, AnswerTime<&TMeasurement::GetTDCenter>},
    {"CALCulate#[:SELected]:TRANsform:TIME:IMPulse:WIDTh", {Seconds}, OfActiveTrace<&TMeasurement::SetImpulseWidth>},
    {"CALCulate#[:SELected]:TRANsform:TIME:IMPulse:WIDTh?", {}, OfActiveTrace<&TMeasurement::GetImpulseWidth>},
    {"CALCulate#[:SELected]:TRANsform:TIME:KBESsel", {Number}, OfActiveTrace<&TMeasurement::SetKaiserBeta>},
    {"CALCulate#[:SELected]:TRANsform:TIME:KBESsel?", {}, OfActiveTrace<Setting<&TTraceSettings::Beta>>},
    {"CALCulate#[:SELected]:TRANsform:TIME:LPFRequency", {}, OfActiveTrace<&TMeasurement::SetLowPassFrequency>},
    {"CALCulate#[:SELected]:TRANsform:TIME:SPAN", {Seconds}, SetTime<&TMeasurement::SetTDSpan>},
    {"CALCulate#[:SELected]:TRANsform:TIME:SPAN?", {}, AnswerTime<&TMeasurement::GetTDSpan>},
    {"CALCulate#[:SELected]:TRANsform:TIME:STARt", {Seconds}, SetTime<&TMeasurement::SetTDStart>},
    {"CALCulate#[:SELected]:TRANsform:TIME:STARt?", {}, AnswerTime<&TMeasurement::GetTDStart>},
    {"CALCulate#[:SELected]:TRANsform:TIME:STATe", {Boolean}, OfActiveTrace<&TMeasurement::SetTransformOn>},
    {"CALCulate#[:SELected]:TRANsform:TIME:STATe?", {}, OfActiveTrace<Setting<&TTraceSettings::EnableTransform>>},
    {"CALCulate#[:SELected]:TRANsform:TIME:STEP:RTIMe", {Seconds}, OfActiveTrace<&TMeasurement::SetImpulseWidth>},
    {"CALCulate#[:SELected]:TRANsform:TIME:STEP:RTIMe?", {}, OfActiveTrace<&TMeasurement::GetImpulseWidth>},
    {"CALCulate#[:SELected]:TRANsform:TIME:STIMulus",
     {Word("IMPulse|STEP")},
     OfActiveTrace<&SetTransformStimulusByName>},
    {"CALCulate#[:SELected]:TRANsform:TIME:STIMulus?", {}, OfActiveTrace<&TransformStimulusName>},
    {"CALCulate#[:SELected]:TRANsform:TIME:STOP", {Seconds}, SetTime<&TMeasurement::SetTDStop>},
    {"CALCulate#[:SELected]:TRANsform:TIME:STOP?", {}, AnswerTime<&TMeasurement::GetTDStop>},
    {"CALCulate#[:SELected]:TRANsform:TIME[:TYPE]", {Word("BPASs|LPASs")}, OfActiveTrace<&SetTransformTypeByName>},
    {"CALCulate#[:SELected]:TRANsform:TIME[:TYPE]?", {}, OfActiveTrace<&TransformTypeName>},
    {"CALCulate#[:SELected]:TRANsform:TIME:UNIT",
     {Word("SEConds|METers|FEET")},
     OfActiveTrace<&SetTimeDomainUnitByName>},
    {"CALCulate#[:SELected]:TRANsform:TIME:UNIT?", {}, OfActiveTrace<&TimeDomainUnitName>},
    {"CALCulate#[:SELected]:TRANsform:TIME:REFLection:TYPE",
     {Word("RTRip|OWAY")},
     OfActiveTrace<&SetReflectionTypeByName>},
    {"CALCulate#[:SELected]:TRANsform:TIME:REFLection:TYPE?", {}, OfActiveTrace<&ReflectionTypeName>},
};

}  // namespace

std::span<const TCommandRow> TimeDomainCommands() {
    return Rows;
}
