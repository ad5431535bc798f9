#include "commands/TraceData.h"
#include "commands/TraceHandlers.h"
#include "scpi/Commands.h"
#include "traces/PolarityNames.h"

using namespace ParamSpecs;

namespace {

template <TPolarity TTraceSettings::*Field>
QString Polarity(const TMeasurement& trace) {
    return KeywordOf(PolarityNames, trace.Settings().*Field);
}

constexpr TCommandRow Rows[] = {
    {"CALCulate#[:SELected]:FUNCtion:DATA?",
     {},
     OfActiveTrace<[](TMeasurement& trace) { return TTraceNumbers(trace.FunctionResults()); }>},
    {"CALCulate#[:SELected]:FUNCtion:DOMain:COUPle", {Boolean}, SetDomainCouple},
    {"CALCulate#[:SELected]:FUNCtion:DOMain:COUPle?", {}, GetDomainCouple},
    {"CALCulate#[:SELected]:FUNCtion:DOMain:STARt", {Stimulus}, OfActiveTrace<&TMeasurement::SetFunctionDomainStart>},
    {"CALCulate#[:SELected]:FUNCtion:DOMain:STARt?", {}, OfActiveTrace<&TMeasurement::GetFunctionDomainStart>},
    {"CALCulate#[:SELected]:FUNCtion:DOMain[:STATe]", {Boolean}, OfActiveTrace<&TMeasurement::SetFunctionDomainOn>},
    {"CALCulate#[:SELected]:FUNCtion:DOMain[:STATe]?", {}, OfActiveTrace<Setting<&TTraceSettings::FunctionDomainOn>>},
    {"CALCulate#[:SELected]:FUNCtion:DOMain:STOP", {Stimulus}, OfActiveTrace<&TMeasurement::SetFunctionDomainStop>},
    {"CALCulate#[:SELected]:FUNCtion:DOMain:STOP?", {}, OfActiveTrace<&TMeasurement::GetFunctionDomainStop>},
    {"CALCulate#[:SELected]:FUNCtion:EXECute", {}, OfActiveTrace<&TMeasurement::ExecuteFunction>},
    {"CALCulate#[:SELected]:FUNCtion:PEXCursion", {Response}, OfActiveTrace<&TMeasurement::SetFunctionPeakExcursion>},
    {"CALCulate#[:SELected]:FUNCtion:PEXCursion?", {}, OfActiveTrace<&TMeasurement::GetFunctionPeakExcursion>},
    {"CALCulate#[:SELected]:FUNCtion:POINts?",
     {},
     OfActiveTrace<[](TMeasurement& trace) { return static_cast<int>(trace.FunctionResults().size()); }>},
    {"CALCulate#[:SELected]:FUNCtion:PPOLarity",
     {Word("POSitive|NEGative|BOTH")},
     OfActiveTrace<&TMeasurement::SetFunctionPeakPolarity>},
    {"CALCulate#[:SELected]:FUNCtion:PPOLarity?", {}, OfActiveTrace<Polarity<&TTraceSettings::FunctionPeakPolarity>>},
    {"CALCulate#[:SELected]:FUNCtion:TARGet", {Response}, OfActiveTrace<&TMeasurement::SetFunctionTarget>},
    {"CALCulate#[:SELected]:FUNCtion:TARGet?", {}, OfActiveTrace<&TMeasurement::GetFunctionTarget>},
    {"CALCulate#[:SELected]:FUNCtion:TTRansition",
     {Word("POSitive|NEGative|BOTH")},
     OfActiveTrace<&TMeasurement::SetFunctionTargetTransition>},
    {"CALCulate#[:SELected]:FUNCtion:TTRansition?",
     {},
     OfActiveTrace<Polarity<&TTraceSettings::FunctionTargetTransition>>},
    {"CALCulate#[:SELected]:FUNCtion:TYPE",
     {Word("PTPeak|STDEV|MEAN|MAXimum|MINimum|PEAK|APEak|ATARget")},
     OfActiveTrace<&TMeasurement::SetFunctionType>},
    {"CALCulate#[:SELected]:FUNCtion:TYPE?", {}, OfActiveTrace<Setting<&TTraceSettings::FunctionType>>},
};

}  // namespace

std::span<const TCommandRow> AnalysisCommands() {
    return Rows;
}
