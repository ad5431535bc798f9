#include "scpi/Commands.h"

using namespace ParamSpecs;

static constexpr TCommandRow Rows[] = {
    {"SENSe#:AVERage:CLEar"},
    {"SENSe#:AVERage:COUNt", {Number}},
    {"SENSe#:AVERage:COUNt?"},
    {"SENSe#:AVERage[:STATe]", {Boolean}},
    {"SENSe#:AVERage[:STATe]?"},
    {"SENSe#:BANDwidth[:RESolution]", {OrLimits(Hertz)}},
    {"SENSe#:BANDwidth[:RESolution]?"},
    {"SENSe#:BWIDth[:RESolution]", {OrLimits(Hertz)}},
    {"SENSe#:BWIDth[:RESolution]?"},
    {"SENSe#:FREQuency:CENTer", {OrLimits(Hertz)}},
    {"SENSe#:FREQuency:CENTer?"},
    {"SENSe#:FREQuency[:CW]", {OrLimits(Hertz)}},
    {"SENSe#:FREQuency[:CW]?"},
    {"SENSe#:FREQuency[:FIXed]", {OrLimits(Hertz)}},
    {"SENSe#:FREQuency[:FIXed]?"},
    {"SENSe#:FREQuency:DATA?"},
    {"SENSe#:FREQuency:SPAN", {OrLimits(Hertz)}},
    {"SENSe#:FREQuency:SPAN?"},
    {"SENSe#:FREQuency:STARt", {OrLimits(Hertz)}},
    {"SENSe#:FREQuency:STARt?"},
    {"SENSe#:FREQuency:STOP", {OrLimits(Hertz)}},
    {"SENSe#:FREQuency:STOP?"},
    {"SENSe#:SEGMent:DATA", {List}},
    {"SENSe#:SEGMent:DATA?"},
    {"SENSe#:SWEep:POINts", {Number}},
    {"SENSe#:SWEep:POINts?"},
    {"SENSe#:SWEep:TYPE", {Word("LINear|LOGarithmic|SEGMent|POWer|VVM")}},
    {"SENSe#:SWEep:TYPE?"},
    {"SENSe#:SWEep:POINt:TIME", {OrLimits(Seconds)}},
    {"SENSe#:SWEep:POINt:TIME?"},
    {"SENSe#:ROSCillator:SOURce", {Word("INTernal|EXTernal")}},
    {"SENSe#:ROSCillator:SOURce?"},
};

std::span<const TCommandRow> StimulusCommands() {
    return Rows;
}
