#include "scpi/Commands.h"

using namespace ParamSpecs;

static constexpr TCommandRow Rows[] = {
    {"*CLS"},
    {"*ESE", {Number}},
    {"*ESE?"},
    {"*ESR?"},
    {"*IDN?"},
    {"*OPC"},
    {"*OPC?"},
    {"*RST"},
    {"*SRE", {Number}},
    {"*SRE?"},
    {"*STB?"},
    {"*TRG"},
    {"*WAI"},
    {"SYSTem:ERRor[:NEXT]?"},
    {"SYSTem:VERSion?"},
    {"FORMat:DATA", {Word("ASCii|REAL|REAL32")}},
    {"FORMat:DATA?"},
    {"FORMat:BORDer", {Word("NORMal|SWAPped")}},
    {"FORMat:BORDer?"},
};

std::span<const TCommandRow> CommonCommands() {
    return Rows;
}
