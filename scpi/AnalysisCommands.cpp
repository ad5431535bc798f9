#include "scpi/Commands.h"

using namespace ParamSpecs;

static constexpr TCommandRow Rows[] = {
    {"CALCulate#[:SELected]:FUNCtion:DATA?"},
    {"CALCulate#[:SELected]:FUNCtion:DOMain:COUPle", {Boolean}},
    {"CALCulate#[:SELected]:FUNCtion:DOMain:COUPle?"},
    {"CALCulate#[:SELected]:FUNCtion:DOMain:STARt", {Stimulus}},
    {"CALCulate#[:SELected]:FUNCtion:DOMain:STARt?"},
    {"CALCulate#[:SELected]:FUNCtion:DOMain[:STATe]", {Boolean}},
    {"CALCulate#[:SELected]:FUNCtion:DOMain[:STATe]?"},
    {"CALCulate#[:SELected]:FUNCtion:DOMain:STOP", {Stimulus}},
    {"CALCulate#[:SELected]:FUNCtion:DOMain:STOP?"},
    {"CALCulate#[:SELected]:FUNCtion:EXECute"},
    {"CALCulate#[:SELected]:FUNCtion:PEXCursion", {Response}},
    {"CALCulate#[:SELected]:FUNCtion:PEXCursion?"},
    {"CALCulate#[:SELected]:FUNCtion:POINts?"},
    {"CALCulate#[:SELected]:FUNCtion:PPOLarity", {Word("POSitive|NEGative|BOTH")}},
    {"CALCulate#[:SELected]:FUNCtion:PPOLarity?"},
    {"CALCulate#[:SELected]:FUNCtion:TARGet", {Response}},
    {"CALCulate#[:SELected]:FUNCtion:TARGet?"},
    {"CALCulate#[:SELected]:FUNCtion:TTRansition", {Word("POSitive|NEGative|BOTH")}},
    {"CALCulate#[:SELected]:FUNCtion:TTRansition?"},
    {"CALCulate#[:SELected]:FUNCtion:TYPE", {Word("PTPeak|STDEV|MEAN|MAXimum|MINimum|PEAK|APEak|ATARget")}},
    {"CALCulate#[:SELected]:FUNCtion:TYPE?"},
};

std::span<const TCommandRow> AnalysisCommands() {
    return Rows;
}
