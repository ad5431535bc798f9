#include "scpi/Commands.h"

using namespace ParamSpecs;

static constexpr TCommandRow Rows[] = {
    {"CALCulate#:PARameter:COUNt", {Number}},
    {"CALCulate#:PARameter:COUNt?"},
    {"CALCulate#:PARameter#:DEFine", {Word("S11|S21|S31|S41|S22|S32|S42|A|B|R|R1|R2|T11|T31|T41|T22|T32|T42")}},
    {"CALCulate#:PARameter#:DEFine?"},
    {"CALCulate#:PARameter#:SELect"},
    {"CALCulate#:PARameter#:SPORt", {Number}},
    {"CALCulate#:PARameter#:SPORt?"},
    {"CALCulate#[:SELected]:FORMat",
     {Word("MLOGarithmic|PHASe|GDELay|SLINear|SLOGarithmic|SCOMplex|SMITh|SADMittance|PLINear|PLOGarithmic|POLar|"
           "MLINear|SWR|REAL|IMAGinary|UPHase")}},
    {"CALCulate#[:SELected]:FORMat?"},
    {"CALCulate#[:SELected]:DATA:FDATa?"},
    {"CALCulate#[:SELected]:DATA:FMEMory?"},
    {"CALCulate#[:SELected]:DATA:SDATa?"},
    {"CALCulate#[:SELected]:DATA:SMEMory?"},
    {"CALCulate#:TRACe#:DATA:FDATa?"},
    {"CALCulate#:TRACe#:DATA:FMEMory?"},
    {"CALCulate#:TRACe#:DATA:SDATa?"},
    {"CALCulate#:TRACe#:DATA:SMEMory?"},
    {"CALCulate#[:SELected]:DATA:FDATa", {List}},
    {"CALCulate#[:SELected]:DATA:FMEMory", {List}},
    {"CALCulate#[:SELected]:DATA:SDATa", {List}},
    {"CALCulate#[:SELected]:DATA:SMEMory", {List}},
    {"CALCulate#:TRACe#:DATA:FDATa", {List}},
    {"CALCulate#:TRACe#:DATA:FMEMory", {List}},
    {"CALCulate#:TRACe#:DATA:SDATa", {List}},
    {"CALCulate#:TRACe#:DATA:SMEMory", {List}},
    {"CALCulate#[:SELected]:DATA:XAXis?"},
    {"CALCulate#:TRACe#:DATA:XAXis?"},
    {"CALCulate#[:SELected]:MATH:FUNCtion", {Word("NORMal|SUBTract|DIVide|ADD|MULTiply")}},
    {"CALCulate#[:SELected]:MATH:FUNCtion?"},
    {"CALCulate#[:SELected]:MATH:MEMorize"},
    {"CALCulate#[:SELected]:MATH:DELete"},
    {"CALCulate#[:SELected]:SMOothing:APERture", {Number}},
    {"CALCulate#[:SELected]:SMOothing:APERture?"},
    {"CALCulate#[:SELected]:SMOothing[:STATe]", {Boolean}},
    {"CALCulate#[:SELected]:SMOothing[:STATe]?"},
    {"CALCulate#[:SELected]:CORRection:EDELay:TIME", {Seconds}},
    {"CALCulate#[:SELected]:CORRection:EDELay:TIME?"},
    {"CALCulate#[:SELected]:CORRection:OFFSet:PHASe", {Degrees}},
    {"CALCulate#[:SELected]:CORRection:OFFSet:PHASe?"},
    {"CALCulate#[:SELected]:CORRection:STATus?"},
    {"CALCulate#:TRACe#:CORRection:STATus?"},
    {"CALCulate#[:SELected]:CONVersion:FUNCtion", {Word("IMPedance|ADMittance|INVersion|CONJugation")}},
    {"CALCulate#[:SELected]:CONVersion:FUNCtion?"},
    {"CALCulate#[:SELected]:CONVersion[:STATe]", {Boolean}},
    {"CALCulate#[:SELected]:CONVersion[:STATe]?"},
};

std::span<const TCommandRow> TraceCommands() {
    return Rows;
}
