#include "scpi/Commands.h"

using namespace ParamSpecs;

static constexpr TCommandRow Rows[] = {
    {"MMEMory:LOAD[:STATe]", {String}},
    {"MMEMory:STORe[:STATe]", {String}},
    {"MMEMory:STORe:STYPe", {Word("STATe|CSTate|DSTate|CDSTate")}},
    {"MMEMory:STORe:STYPe?"},
    {"MMEMory:LOAD:CHANnel[:STATe]", {Word("A|B|C|D")}},
    {"MMEMory:STORe:CHANnel[:STATe]", {Word("A|B|C|D")}},
    {"MMEMory:STORe:CHANnel:CLEar"},
    {"MMEMory:LOAD:CHANnel#:CALibration", {String}},
    {"MMEMory:STORe:CHANnel#:CALibration", {String}},
    {"MMEMory:LOAD:LIMit", {String}},
    {"MMEMory:LOAD:PLOSs#", {String}},
    {"MMEMory:LOAD:RLIMit", {String}},
    {"MMEMory:LOAD:SEGMent", {String}},
    {"MMEMory:STORe:FDATa", {String}},
    {"MMEMory:STORe:LIMit", {String}},
    {"MMEMory:STORe:PLOSs#", {String}},
    {"MMEMory:STORe:RLIMit", {String}},
    {"MMEMory:STORe:SEGMent", {String}},
    {"MMEMory:STORe:SNP[:DATA]", {String}},
    {"MMEMory:STORe:SNP:FORMat", {Word("RI|DB|MA")}},
    {"MMEMory:STORe:SNP:FORMat?"},
    {"MMEMory:STORe:SNP:TYPE:S1P", {Number}},
    {"MMEMory:STORe:SNP:TYPE:S1P?"},
    {"MMEMory:STORe:SNP:TYPE:S2P", {List}},
    {"MMEMory:STORe:SNP:TYPE:S2P?"},
    {"MMEMory:LOAD:SNP[:DATA]", {String}},
    {"MMEMory:LOAD:SNP:FREQuency[:STATe]", {Boolean}},
    {"MMEMory:LOAD:SNP:FREQuency[:STATe]?"},
    {"MMEMory:LOAD:SNP:TRACe#:MEMory", {String}},
    {"MMEMory:STORe:SNP:UNIT", {Word("HZ|KHZ|MHZ|GHZ")}},
    {"MMEMory:STORe:SNP:UNIT?"},
    {"MMEMory:LOAD:CKIT#", {String}},
    {"MMEMory:STORe:CKIT#", {String}},
    {"MMEMory:LOAD:CBList", {String}},
    {"MMEMory:STORe:IMAGe", {String}},
    {"MMEMory:TRANsfer?", {String}},
    {"MMEMory:COPY", {String, String}},
    {"MMEMory:DELete", {String}},
    {"MMEMory:MDIRectory", {String}},
    {"MMEMory:CATalog?", {Optional(String)}},
};

std::span<const TCommandRow> FileCommands() {
    return Rows;
}
