#include "scpi/Commands.h"

using namespace ParamSpecs;

static constexpr TCommandRow Rows[] = {
    {"OUTPut[:STATe]", {Boolean}},
    {"OUTPut[:STATe]?"},
    {"SOURce#:POWer:CENTer", {OrLimits(Power)}},
    {"SOURce#:POWer:CENTer?"},
    {"SOURce#:POWer[:LEVel][:IMMediate][:AMPLitude]", {OrLimits(Power)}},
    {"SOURce#:POWer[:LEVel][:IMMediate][:AMPLitude]?"},
    {"SOURce#:POWer[:LEVel]:SLOPe[:DATA]", {OrLimits(Power)}},
    {"SOURce#:POWer[:LEVel]:SLOPe[:DATA]?"},
    {"SOURce#:POWer:SPAN", {OrLimits(Power)}},
    {"SOURce#:POWer:SPAN?"},
    {"SOURce#:POWer:STARt", {OrLimits(Power)}},
    {"SOURce#:POWer:STARt?"},
    {"SOURce#:POWer:STOP", {OrLimits(Power)}},
    {"SOURce#:POWer:STOP?"},
    {"SOURce#:POWer[:LEVel]:SLOPe:STATe", {Boolean}},
    {"SOURce#:POWer[:LEVel]:SLOPe:STATe?"},
    {"SOURce#:POWer:PORT#:CORRection[:STATe]", {Boolean}},
    {"SOURce#:POWer:PORT#:CORRection[:STATe]?"},
    {"SOURce#:POWer:PORT#:CORRection:COLLect[:ACQuire]"},
    {"SOURce#:POWer:PORT#:CORRection:DATA", {List}},
    {"SOURce#:POWer:PORT#:CORRection:DATA?"},
    {"SOURce#:REFerence[:CORRection]:STATe", {Boolean}},
    {"SOURce#:REFerence[:CORRection]:STATe?"},
    {"SOURce#:REFerence:FREQuency", {OrLimits(Hertz)}},
    {"SOURce#:REFerence:FREQuency?"},
};

std::span<const TCommandRow> SourceCommands() {
    return Rows;
}
