#include "commands/TraceHandlers.h"
#include "scpi/Commands.h"
#include "traces/TraceNames.h"

using namespace ParamSpecs;

namespace {

constexpr TCommandRow Rows[] = {
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:CENTer", {Seconds}, SetTime<&TMeasurement::SetGateCenter>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:CENTer?", {}, GetTime<&TMeasurement::GetGateCenter>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:SHAPe",
     {Word("MAXimum|WIDE|NORMal|MINimum")},
     OfActiveTrace<&SetGatingShapeByName>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:SHAPe?", {}, OfActiveTrace<&GatingShapeName>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:SPAN", {Seconds}, SetTime<&TMeasurement::SetGateSpan>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:SPAN?", {}, GetTime<&TMeasurement::GetGateSpan>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:STARt", {Seconds}, SetTime<&TMeasurement::SetGateStart>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:STARt?", {}, GetTime<&TMeasurement::GetGateStart>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:STATe", {Boolean}, OfActiveTrace<&TMeasurement::SetGatingOn>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:STATe?", {}, OfActiveTrace<Setting<&TTraceSettings::EnableGating>>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:STOP", {Seconds}, SetTime<&TMeasurement::SetGateStop>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:STOP?", {}, GetTime<&TMeasurement::GetGateStop>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME[:TYPE]", {Word("BPASs|NOTCh")}, OfActiveTrace<&SetGatingTypeByName>},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME[:TYPE]?", {}, OfActiveTrace<&GatingTypeName>},
    {"CALCulate#[:SELected]:TRANsform:TIME:CENTer", {Seconds}, SetTime<&TMeasurement::SetTDCenter>},
    {"CALCulate#[:SELected]:TRANsform:TIME:CENTer?", {}, GetTime<&TMeasurement::GetTDCenter>},
    {"CALCulate#[:SELected]:TRANsform:TIME:IMPulse:WIDTh", {Seconds}, OfActiveTrace<&TMeasurement::SetImpulseWidth>},
    {"CALCulate#[:SELected]:TRANsform:TIME:IMPulse:WIDTh?", {}, OfActiveTrace<&TMeasurement::GetImpulseWidth>},
    {"CALCulate#[:SELected]:TRANsform:TIME:KBESsel", {Number}, OfActiveTrace<&TMeasurement::SetKaiserBeta>},
    {"CALCulate#[:SELected]:TRANsform:TIME:KBESsel?", {}, OfActiveTrace<Setting<&TTraceSettings::Beta>>},
    {"CALCulate#[:SELected]:TRANsform:TIME:LPFRequency", {}, OfActiveTrace<&TMeasurement::SetLowPassFrequency>},
    {"CALCulate#[:SELected]:TRANsform:TIME:SPAN", {Seconds}, SetTime<&TMeasurement::SetTDSpan>},
    {"CALCulate#[:SELected]:TRANsform:TIME:SPAN?", {}, GetTime<&TMeasurement::GetTDSpan>},
    {"CALCulate#[:SELected]:TRANsform:TIME:STARt", {Seconds}, SetTime<&TMeasurement::SetTDStart>},
    {"CALCulate#[:SELected]:TRANsform:TIME:STARt?", {}, GetTime<&TMeasurement::GetTDStart>},
    {"CALCulate#[:SELected]:TRANsform:TIME:STATe", {Boolean}, OfActiveTrace<&TMeasurement::SetTransformOn>},
    {"CALCulate#[:SELected]:TRANsform:TIME:STATe?", {}, OfActiveTrace<Setting<&TTraceSettings::EnableTransform>>},
    {"CALCulate#[:SELected]:TRANsform:TIME:STEP:RTIMe", {Seconds}, OfActiveTrace<&TMeasurement::SetImpulseWidth>},
    {"CALCulate#[:SELected]:TRANsform:TIME:STEP:RTIMe?", {}, OfActiveTrace<&TMeasurement::GetImpulseWidth>},
    {"CALCulate#[:SELected]:TRANsform:TIME:STIMulus",
     {Word("IMPulse|STEP")},
     OfActiveTrace<&SetTransformStimulusByName>},
    {"CALCulate#[:SELected]:TRANsform:TIME:STIMulus?", {}, OfActiveTrace<&TransformStimulusName>},
    {"CALCulate#[:SELected]:TRANsform:TIME:STOP", {Seconds}, SetTime<&TMeasurement::SetTDStop>},
    {"CALCulate#[:SELected]:TRANsform:TIME:STOP?", {}, GetTime<&TMeasurement::GetTDStop>},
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
