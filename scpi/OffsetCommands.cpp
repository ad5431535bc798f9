#include "scpi/Commands.h"

using namespace ParamSpecs;

static constexpr TCommandRow Rows[] = {
    {"SENSe#:OFFSet[:STATe]", {Boolean}},
    {"SENSe#:OFFSet[:STATe]?"},
    {"SENSe#:OFFSet:PORT#[:FREQuency]:DATA?"},
    {"SENSe#:OFFSet:PORT#[:FREQuency]:DIVisor", {Number}},
    {"SENSe#:OFFSet:PORT#[:FREQuency]:DIVisor?"},
    {"SENSe#:OFFSet:PORT#[:FREQuency]:MULTiplier", {Number}},
    {"SENSe#:OFFSet:PORT#[:FREQuency]:MULTiplier?"},
    {"SENSe#:OFFSet:PORT#[:FREQuency]:OFFSet", {Hertz}},
    {"SENSe#:OFFSet:PORT#[:FREQuency]:OFFSet?"},
    {"SENSe#:OFFSet:PORT#[:FREQuency]:STARt?"},
    {"SENSe#:OFFSet:PORT#[:FREQuency]:STOP?"},
    {"SENSe#:OFFSet:ADJust[:STATe]", {Boolean}},
    {"SENSe#:OFFSet:ADJust[:STATe]?"},
    {"SENSe#:OFFSet:ADJust:PORT", {Number}},
    {"SENSe#:OFFSet:ADJust:PORT?"},
    {"SENSe#:OFFSet:ADJust:VALue", {Hertz}},
    {"SENSe#:OFFSet:ADJust:VALue?"},
    {"SENSe#:OFFSet:ADJust:EXECute"},
    {"SENSe#:OFFSet:ADJust:CONTinuous[:STATe]", {Boolean}},
    {"SENSe#:OFFSet:ADJust:CONTinuous[:STATe]?"},
    {"SENSe#:OFFSet:ADJust:CONTinuous:PERiod", {Number}},
    {"SENSe#:OFFSet:ADJust:CONTinuous:PERiod?"},
    {"SENSe#:CABLe:SELect", {Number}},
    {"SENSe:CABLe:COUNt?"},
    {"SENSe#:VVM:TYPE", {Word("S11|S21|A/B|B/A")}},
    {"SENSe#:VVM:TYPE?"},
    {"SENSe#:VVM:FORMat", {Word("LOGP|LINP|SWR|IMP")}},
    {"SENSe#:VVM:FORMat?"},
    {"SENSe#:VVM:FREQuency[:CW]", {Hertz}},
    {"SENSe#:VVM:FREQuency[:CW]?"},
    {"SENSe#:VVM:DATA?"},
    {"SENSe#:VVM:REFerence:CLEar"},
    {"SENSe#:VVM:REFerence:MEMorize"},
    {"SENSe#:VVM:REFerence:DATA?"},
    {"SENSe#:VVM:TABLe:CLEar"},
    {"SENSe#:VVM:TABLe:MEMorize"},
    {"SENSe#:VVM:TABLe:INSert", {Number}},
    {"SENSe#:VVM:TABLe:REMove", {Number}},
    {"SENSe#:VVM:TABLe:SAVE", {String}},
    {"SENSe#:VVM:TABLe:DATA?"},
};

std::span<const TCommandRow> OffsetCommands() {
    return Rows;
}
