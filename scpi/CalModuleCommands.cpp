#include "scpi/Commands.h"

using namespace ParamSpecs;

static constexpr TCommandRow Rows[] = {
    {"SENSe#:CORRection:COLLect:ECAL:UTHRu:STATe", {Boolean}},
    {"SENSe#:CORRection:COLLect:ECAL:UTHRu:STATe?"},
    {"SENSe#:CORRection:COLLect:ECAL:ORIentation:STATe", {Boolean}},
    {"SENSe#:CORRection:COLLect:ECAL:ORIentation:STATe?"},
    {"SENSe#:CORRection:COLLect:ECAL:INFormation?"},
    {"SENSe#:CORRection:COLLect:ECAL:PATH", {Number, Number}},
    {"SENSe#:CORRection:COLLect:ECAL:PATH?", {Number}},
    {"SENSe#:CORRection:COLLect:ECAL:SOLT1", {Number}},
    {"SENSe#:CORRection:COLLect:ECAL:SOLT2", {Number, Number}},
    {"SENSe#:CORRection:COLLect:ECAL:UCHar", {Word("CHAR0|CHAR1|CHAR2|CHAR3|CHAR4|CHAR5")}},
    {"SENSe#:CORRection:COLLect:ECAL:UCHar?"},
    {"SENSe:CORRection:COLLect:ECAL:ORIentation:EXECute", {Number, Number}},
    {"SENSe#:CORRection:COLLect:ECAL:CHECk:EXECute", {Number, Number}},
};

std::span<const TCommandRow> CalModuleCommands() {
    return Rows;
}
