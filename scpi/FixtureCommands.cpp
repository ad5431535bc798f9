#include "commands/Handlers.h"
#include "foundation/RemoteErrors.h"
#include "model/FixtParam.h"
#include "scpi/Commands.h"

using namespace ParamSpecs;

namespace {

// Functions of a channel that take a port and a value. A file that cannot be read leaves the network that is there; no
// name takes it away.
template <auto F>
constexpr auto SetName = OfPort<[](TRangePort at, const QString& name) {
    RefuseUnless(name.isEmpty() || TFixtParam().ReadFixture(name));
    (at.Range.*F)(at.Port, name);
}>;
template <auto F>
constexpr auto Switch = OfPort<[](TRangePort at, bool on) { (at.Range.*F)(at.Port, on); }>;

constexpr TCommandRow Rows[] = {
    {"CALCulate#:FSIMulator:SENDed:DEEMbed:PORT#:USER:FILename", {String}, SetName<&TRange::SetDeembeddingFileName>},
    {"CALCulate#:FSIMulator:SENDed:DEEMbed:PORT#:USER:FILename?", {}, OfPort<PortSetting<&TRangeSettings::DeembFile>>},
    {"CALCulate#:FSIMulator:SENDed:DEEMbed:PORT#:STATe", {Boolean}, Switch<&TRange::SetDeembeddingEnabled>},
    {"CALCulate#:FSIMulator:SENDed:DEEMbed:PORT#:STATe?", {}, OfPort<PortSetting<&TRangeSettings::DeembEnabled>>},
    {"CALCulate#:FSIMulator:SENDed:PMCircuit:PORT#:USER:FILename", {String}, SetName<&TRange::SetEmbeddingFileName>},
    {"CALCulate#:FSIMulator:SENDed:PMCircuit:PORT#:USER:FILename?", {}, OfPort<PortSetting<&TRangeSettings::EmbFile>>},
    {"CALCulate#:FSIMulator:SENDed:PMCircuit:PORT#:STATe", {Boolean}, Switch<&TRange::SetEmbeddingEnabled>},
    {"CALCulate#:FSIMulator:SENDed:PMCircuit:PORT#:STATe?", {}, OfPort<PortSetting<&TRangeSettings::EmbEnabled>>},
    {"CALCulate#:FSIMulator:SENDed:ZCONversion:STATe", {Boolean}, OfRange<&TRange::SetZConversionEnabled>},
    {"CALCulate#:FSIMulator:SENDed:ZCONversion:STATe?", {}, OfRange<Setting<&TRangeSettings::ZConvEnabled>>},
    {"CALCulate#:FSIMulator:SENDed:ZCONversion:PORT#:Z0[:R]",
     {Ohms},
     OfPort<[](TRangePort at, double ohm) { at.Range.SetZConversionImpedance(at.Port, ohm); }>},
    {"CALCulate#:FSIMulator:SENDed:ZCONversion:PORT#:Z0[:R]?", {}, OfPort<PortSetting<&TRangeSettings::ZConvValue>>},
};

}  // namespace

std::span<const TCommandRow> FixtureCommands() {
    return Rows;
}
