#include "commands/LimitTables.h"
#include "commands/TraceHandlers.h"
#include "scpi/Commands.h"

using namespace ParamSpecs;

namespace {

constexpr TCommandRow Rows[] = {
    {"CALCulate#[:SELected]:LIMit:DATA", {List}, OfActiveTrace<SetLimitTable>},
    {"CALCulate#[:SELected]:LIMit:DATA?", {}, OfActiveTrace<LimitTable>},
    {"CALCulate#[:SELected]:LIMit:DISPlay[:STATe]", {Boolean}, OfActiveTrace<&TMeasurement::SetShowLimit>},
    {"CALCulate#[:SELected]:LIMit:DISPlay[:STATe]?", {}, OfActiveTrace<Setting<&TTraceSettings::ShowLimit>>},
    {"CALCulate#[:SELected]:LIMit:FAIL?",
     {},
     OfActiveTrace<[](TMeasurement& trace) { return !trace.LimitLine().Passed(); }>},
    {"CALCulate#[:SELected]:LIMit[:STATe]", {Boolean}, OfActiveTrace<&TMeasurement::SetLimitTest>},
    {"CALCulate#[:SELected]:LIMit[:STATe]?", {}, OfActiveTrace<Setting<&TTraceSettings::LimitTest>>},
    {"CALCulate#[:SELected]:LIMit:OFFSet:AMPLitude", {Response}, SetLimitResponseOffset},
    {"CALCulate#[:SELected]:LIMit:OFFSet:AMPLitude?", {}, GetLimitResponseOffset},
    {"CALCulate#[:SELected]:LIMit:OFFSet:MARKer", {}, OfActiveTrace<[](TMeasurement&) {}>},
    {"CALCulate#[:SELected]:LIMit:OFFSet:STIMulus", {Stimulus}, SetLimitStimulusOffset},
    {"CALCulate#[:SELected]:LIMit:OFFSet:STIMulus?", {}, GetLimitStimulusOffset},
    {"CALCulate#[:SELected]:LIMit:REPort:ALL?",
     {},
     OfActiveTrace<[](TMeasurement& trace) { return TAsText{LimitReport(trace)}; }>},
    {"CALCulate#[:SELected]:LIMit:REPort[:DATA]?",
     {},
     OfActiveTrace<[](TMeasurement& trace) { return TAsText{FailedStimuli(trace)}; }>},
    {"CALCulate#[:SELected]:LIMit:REPort:POINts?",
     {},
     OfActiveTrace<[](TMeasurement& trace) { return static_cast<int>(trace.LimitLine().FailList().size()); }>},
    {"CALCulate#[:SELected]:RLIMit[:STATe]", {Boolean}, OfActiveTrace<&TMeasurement::SetRippleTest>},
    {"CALCulate#[:SELected]:RLIMit[:STATe]?", {}, OfActiveTrace<Setting<&TTraceSettings::RippleTest>>},
    {"CALCulate#[:SELected]:RLIMit:DATA", {List}, OfActiveTrace<SetRippleTable>},
    {"CALCulate#[:SELected]:RLIMit:DATA?", {}, OfActiveTrace<RippleTable>},
    {"CALCulate#[:SELected]:RLIMit:DISPlay:LINE", {Boolean}, OfActiveTrace<&TMeasurement::SetShowRippleLimit>},
    {"CALCulate#[:SELected]:RLIMit:DISPlay:LINE?", {}, OfActiveTrace<Setting<&TTraceSettings::ShowRippleLimit>>},
    {"CALCulate#[:SELected]:RLIMit:DISPlay:SELect", {Number}, OfActiveTrace<[](TMeasurement&, int) {}>},
    {"CALCulate#[:SELected]:RLIMit:DISPlay:SELect?", {}, OfActiveTrace<[](TMeasurement&) { return 1; }>},
    {"CALCulate#[:SELected]:RLIMit:DISPlay:VALue",
     {Word("OFF|ABSolute|MARgin")},
     OfActiveTrace<[](TMeasurement&, QString) {}>},
    {"CALCulate#[:SELected]:RLIMit:DISPlay:VALue?",
     {},
     OfActiveTrace<[](TMeasurement&) { return QStringLiteral("OFF"); }>},
    {"CALCulate#[:SELected]:RLIMit:FAIL?",
     {},
     OfActiveTrace<[](TMeasurement& trace) { return !trace.RippleLine().Passed(); }>},
    {"CALCulate#[:SELected]:RLIMit:REPort[:DATA]?", {}, OfActiveTrace<RippleReport>},
    {"CALCulate#[:SELected]:PLIMit:DATA", {List}, OfActiveTrace<SetPeakLimit>},
    {"CALCulate#[:SELected]:PLIMit:DATA?",
     {},
     OfActiveTrace<[](TMeasurement& trace) { return TAsText{PeakLimit(trace)}; }>},
    {"CALCulate#[:SELected]:PLIMit:DISPlay[:STATe]", {Boolean}, OfActiveTrace<&TMeasurement::SetShowPeakLimit>},
    {"CALCulate#[:SELected]:PLIMit:DISPlay[:STATe]?", {}, OfActiveTrace<Setting<&TTraceSettings::ShowPeakLimit>>},
    {"CALCulate#[:SELected]:PLIMit:FAIL?",
     {},
     OfActiveTrace<[](TMeasurement& trace) { return trace.PeakLimit().Failed(); }>},
    {"CALCulate#[:SELected]:PLIMit[:STATe]", {Boolean}, OfActiveTrace<&TMeasurement::SetPeakLimitTest>},
    {"CALCulate#[:SELected]:PLIMit[:STATe]?", {}, OfActiveTrace<Setting<&TTraceSettings::PeakLimitTest>>},
};

}  // namespace

std::span<const TCommandRow> LimitCommands() {
    return Rows;
}
