#include "commands/CalibrationHandlers.h"
#include "scpi/Commands.h"

using namespace ParamSpecs;

static constexpr TCommandRow Rows[] = {
    {"SENSe#:CORRection:COLLect[:ACQuire]:ISOLation", {Number, Number}, Acquire<TStdSlot::Isolation>},
    {"SENSe#:CORRection:COLLect[:ACQuire]:LOAD", {Number}, Acquire<TStdSlot::Load>},
    {"SENSe#:CORRection:COLLect[:ACQuire]:OPEN", {Number}, Acquire<TStdSlot::Open>},
    {"SENSe#:CORRection:COLLect[:ACQuire]:SHORt", {Number}, Acquire<TStdSlot::Short>},
    {"SENSe#:CORRection:COLLect[:ACQuire]:THRU", {Number, Number}, Acquire<TStdSlot::Thru>},
    {"SENSe#:CORRection:COLLect:CLEar", {}, ClearStandards},
    {"SENSe#:CORRection:COLLect:METHod:ERESponse", {Number, Number}, SelectPathMethod<TCalMethod::EnhancedResponse>},
    {"SENSe#:CORRection:COLLect:METHod[:RESPonse]:OPEN", {Number}, SelectPortMethod<TCalMethod::OpenResponse>},
    {"SENSe#:CORRection:COLLect:METHod[:RESPonse]:SHORt", {Number}, SelectPortMethod<TCalMethod::ShortResponse>},
    {"SENSe#:CORRection:COLLect:METHod[:RESPonse]:THRU", {Number, Number}, SelectPathMethod<TCalMethod::ThruResponse>},
    {"SENSe#:CORRection:COLLect:METHod:SOLT1", {Number}, SelectPortMethod<TCalMethod::FullOnePort>},
    {"SENSe#:CORRection:COLLect:METHod:SOLT2", {Number, Number}, Refuse},
    {"SENSe#:CORRection:COLLect:METHod:TYPE?", {}, GetMethod},
    {"SENSe#:CORRection:COLLect:SAVE", {}, ApplyStandards},
    {"SENSe#:CORRection:COLLect:DATA:THRU:MATCh", {Number, Number, List}, SetStandardData<TStdSlot::ThruMatch>},
    {"SENSe#:CORRection:COLLect:DATA:THRU:MATCh?", {Number, Number}, GetStandardData<TStdSlot::ThruMatch>},
    {"SENSe#:CORRection:COLLect:DATA:THRU:TRANsmission", {Number, Number, List}, SetStandardData<TStdSlot::Thru>},
    {"SENSe#:CORRection:COLLect:DATA:THRU:TRANsmission?", {Number, Number}, GetStandardData<TStdSlot::Thru>},
    {"SENSe#:CORRection:COLLect:DATA:ISOLation", {Number, Number, List}, SetStandardData<TStdSlot::Isolation>},
    {"SENSe#:CORRection:COLLect:DATA:ISOLation?", {Number, Number}, GetStandardData<TStdSlot::Isolation>},
    {"SENSe#:CORRection:COLLect:DATA:LOAD", {Number, List}, SetStandardData<TStdSlot::Load>},
    {"SENSe#:CORRection:COLLect:DATA:LOAD?", {Number}, GetStandardData<TStdSlot::Load>},
    {"SENSe#:CORRection:COLLect:DATA:OPEN", {Number, List}, SetStandardData<TStdSlot::Open>},
    {"SENSe#:CORRection:COLLect:DATA:OPEN?", {Number}, GetStandardData<TStdSlot::Open>},
    {"SENSe#:CORRection:COLLect:DATA:SHORt", {Number, List}, SetStandardData<TStdSlot::Short>},
    {"SENSe#:CORRection:COLLect:DATA:SHORt?", {Number}, GetStandardData<TStdSlot::Short>},
};

std::span<const TCommandRow> CollectionCommands() {
    return Rows;
}
