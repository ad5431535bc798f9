#include "scpi/Commands.h"

using namespace ParamSpecs;

static constexpr TCommandRow Rows[] = {
    {"CALCulate#[:SELected]:LIMit:DATA", {List}},
    {"CALCulate#[:SELected]:LIMit:DATA?"},
    {"CALCulate#[:SELected]:LIMit:DISPlay[:STATe]", {Boolean}},
    {"CALCulate#[:SELected]:LIMit:DISPlay[:STATe]?"},
    {"CALCulate#[:SELected]:LIMit:FAIL?"},
    {"CALCulate#[:SELected]:LIMit[:STATe]", {Boolean}},
    {"CALCulate#[:SELected]:LIMit[:STATe]?"},
    {"CALCulate#[:SELected]:LIMit:OFFSet:AMPLitude", {Response}},
    {"CALCulate#[:SELected]:LIMit:OFFSet:AMPLitude?"},
    {"CALCulate#[:SELected]:LIMit:OFFSet:MARKer"},
    {"CALCulate#[:SELected]:LIMit:OFFSet:STIMulus", {Stimulus}},
    {"CALCulate#[:SELected]:LIMit:OFFSet:STIMulus?"},
    {"CALCulate#[:SELected]:LIMit:REPort:ALL?"},
    {"CALCulate#[:SELected]:LIMit:REPort[:DATA]?"},
    {"CALCulate#[:SELected]:LIMit:REPort:POINts?"},
    {"CALCulate#[:SELected]:RLIMit[:STATe]", {Boolean}},
    {"CALCulate#[:SELected]:RLIMit[:STATe]?"},
    {"CALCulate#[:SELected]:RLIMit:DATA", {List}},
    {"CALCulate#[:SELected]:RLIMit:DATA?"},
    {"CALCulate#[:SELected]:RLIMit:DISPlay:LINE", {Boolean}},
    {"CALCulate#[:SELected]:RLIMit:DISPlay:LINE?"},
    {"CALCulate#[:SELected]:RLIMit:DISPlay:SELect", {Number}},
    {"CALCulate#[:SELected]:RLIMit:DISPlay:SELect?"},
    {"CALCulate#[:SELected]:RLIMit:DISPlay:VALue", {Word("OFF|ABSolute|MARgin")}},
    {"CALCulate#[:SELected]:RLIMit:DISPlay:VALue?"},
    {"CALCulate#[:SELected]:RLIMit:FAIL?"},
    {"CALCulate#[:SELected]:RLIMit:REPort[:DATA]?"},
    {"CALCulate#[:SELected]:PLIMit:DATA", {List}},
    {"CALCulate#[:SELected]:PLIMit:DATA?"},
    {"CALCulate#[:SELected]:PLIMit:DISPlay[:STATe]", {Boolean}},
    {"CALCulate#[:SELected]:PLIMit:DISPlay[:STATe]?"},
    {"CALCulate#[:SELected]:PLIMit:FAIL?"},
    {"CALCulate#[:SELected]:PLIMit[:STATe]", {Boolean}},
    {"CALCulate#[:SELected]:PLIMit[:STATe]?"},
};

std::span<const TCommandRow> LimitCommands() {
    return Rows;
}
