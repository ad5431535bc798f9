#include "scpi/Commands.h"

using namespace ParamSpecs;

static constexpr TCommandRow Rows[] = {
    {"CALCulate#:FSIMulator:SENDed:DEEMbed:PORT#:USER:FILename", {String}},
    {"CALCulate#:FSIMulator:SENDed:DEEMbed:PORT#:USER:FILename?"},
    {"CALCulate#:FSIMulator:SENDed:DEEMbed:PORT#:STATe", {Boolean}},
    {"CALCulate#:FSIMulator:SENDed:DEEMbed:PORT#:STATe?"},
    {"CALCulate#:FSIMulator:SENDed:PMCircuit:PORT#:USER:FILename", {String}},
    {"CALCulate#:FSIMulator:SENDed:PMCircuit:PORT#:USER:FILename?"},
    {"CALCulate#:FSIMulator:SENDed:PMCircuit:PORT#:STATe", {Boolean}},
    {"CALCulate#:FSIMulator:SENDed:PMCircuit:PORT#:STATe?"},
    {"CALCulate#:FSIMulator:SENDed:ZCONversion:STATe", {Boolean}},
    {"CALCulate#:FSIMulator:SENDed:ZCONversion:STATe?"},
    {"CALCulate#:FSIMulator:SENDed:ZCONversion:PORT#:Z0[:R]", {Ohms}},
    {"CALCulate#:FSIMulator:SENDed:ZCONversion:PORT#:Z0[:R]?"},
};

std::span<const TCommandRow> FixtureCommands() {
    return Rows;
}
