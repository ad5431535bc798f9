#include "scpi/Commands.h"

using namespace ParamSpecs;

static constexpr TCommandRow Rows[] = {
    {"SENSe#:CORRection:COLLect[:ACQuire]:ISOLation", {Number, Number}},
    {"SENSe#:CORRection:COLLect[:ACQuire]:LOAD", {Number}},
    {"SENSe#:CORRection:COLLect[:ACQuire]:OPEN", {Number}},
    {"SENSe#:CORRection:COLLect[:ACQuire]:SHORt", {Number}},
    {"SENSe#:CORRection:COLLect[:ACQuire]:THRU", {Number, Number}},
    {"SENSe#:CORRection:COLLect:CLEar"},
    {"SENSe#:CORRection:COLLect:METHod:ERESponse", {Number, Number}},
    {"SENSe#:CORRection:COLLect:METHod[:RESPonse]:OPEN", {Number}},
    {"SENSe#:CORRection:COLLect:METHod[:RESPonse]:SHORt", {Number}},
    {"SENSe#:CORRection:COLLect:METHod[:RESPonse]:THRU", {Number, Number}},
    {"SENSe#:CORRection:COLLect:METHod:SOLT1", {Number}},
    {"SENSe#:CORRection:COLLect:METHod:SOLT2", {Number, Number}},
    {"SENSe#:CORRection:COLLect:METHod:TYPE?"},
    {"SENSe#:CORRection:COLLect:SAVE"},
    {"SENSe#:CORRection:COLLect:DATA:THRU:MATCh", {Number, Number, List}},
    {"SENSe#:CORRection:COLLect:DATA:THRU:MATCh?", {Number, Number}},
    {"SENSe#:CORRection:COLLect:DATA:THRU:TRANsmission", {Number, Number, List}},
    {"SENSe#:CORRection:COLLect:DATA:THRU:TRANsmission?", {Number, Number}},
    {"SENSe#:CORRection:COLLect:DATA:ISOLation", {Number, Number, List}},
    {"SENSe#:CORRection:COLLect:DATA:ISOLation?", {Number, Number}},
    {"SENSe#:CORRection:COLLect:DATA:LOAD", {Number, List}},
    {"SENSe#:CORRection:COLLect:DATA:LOAD?", {Number}},
    {"SENSe#:CORRection:COLLect:DATA:OPEN", {Number, List}},
    {"SENSe#:CORRection:COLLect:DATA:OPEN?", {Number}},
    {"SENSe#:CORRection:COLLect:DATA:SHORt", {Number, List}},
    {"SENSe#:CORRection:COLLect:DATA:SHORt?", {Number}},
};

std::span<const TCommandRow> CollectionCommands() {
    return Rows;
}
