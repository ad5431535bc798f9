#include "commands/Handlers.h"
#include "commands/StatusTree.h"
#include "scpi/Commands.h"
#include "scpi/Session.h"

using namespace ParamSpecs;

namespace {

TSCPIRegisters& Operation(TDeviceFunctions& session) {
    return session.Status.OperationRegister();
}
TSCPIRegisters& Questionable(TDeviceFunctions& session) {
    return session.Status.QuestionableRegister();
}
TSCPIRegisters& Limit(TDeviceFunctions& session) {
    return session.Status.QuestionableLimitRegister();
}
TSCPIRegisters& RippleLimit(TDeviceFunctions& session) {
    return session.Status.QuestionableRippleLimitRegister();
}

TSCPIRegisters& LimitChannel(TDeviceFunctions& session) {
    return session.Status.LimitChannelRegister(ChannelOf(session).Index());
}
TSCPIRegisters& RippleLimitChannel(TDeviceFunctions& session) {
    return session.Status.RippleLimitChannelRegister(ChannelOf(session).Index());
}

// Clients see the sixteen bits as a signed number.
template <TSCPIRegisters& Node(TDeviceFunctions&), auto Reader>
void Answer(TDeviceFunctions& session) {
    session.WriteIntegerAnswer(static_cast<int16_t>((Node(session).*Reader)()));
}

template <TSCPIRegisters& Node(TDeviceFunctions&), auto Setter>
void Set(TDeviceFunctions& session) {
    const auto bits = static_cast<uint16_t>(session.ParamInteger());
    (Node(session).*Setter)(bits);
}

constexpr TCommandRow Rows[] = {
    {"STATus:PRESet", {}, [](auto& session) { session.Status.PresetStatus(); }},
    {"STATus:OPERation[:EVENt]?", {}, Answer<Operation, &TSCPIRegisters::Event>},
    {"STATus:OPERation:CONDition?", {}, Answer<Operation, &TSCPIRegisters::Condition>},
    {"STATus:OPERation:ENABle", {Number}, Set<Operation, &TSCPIRegisters::SetEnable>},
    {"STATus:OPERation:ENABle?", {}, Answer<Operation, &TSCPIRegisters::Enable>},
    {"STATus:OPERation:NTRansition", {Number}, Set<Operation, &TSCPIRegisters::SetNegativeTransition>},
    {"STATus:OPERation:NTRansition?", {}, Answer<Operation, &TSCPIRegisters::NegativeTransition>},
    {"STATus:OPERation:PTRansition", {Number}, Set<Operation, &TSCPIRegisters::SetPositiveTransition>},
    {"STATus:OPERation:PTRansition?", {}, Answer<Operation, &TSCPIRegisters::PositiveTransition>},
    {"STATus:QUEStionable[:EVENt]?", {}, Answer<Questionable, &TSCPIRegisters::Event>},
    {"STATus:QUEStionable:CONDition?", {}, Answer<Questionable, &TSCPIRegisters::Condition>},
    {"STATus:QUEStionable:ENABle", {Number}, Set<Questionable, &TSCPIRegisters::SetEnable>},
    {"STATus:QUEStionable:ENABle?", {}, Answer<Questionable, &TSCPIRegisters::Enable>},
    {"STATus:QUEStionable:NTRansition", {Number}, Set<Questionable, &TSCPIRegisters::SetNegativeTransition>},
    {"STATus:QUEStionable:NTRansition?", {}, Answer<Questionable, &TSCPIRegisters::NegativeTransition>},
    {"STATus:QUEStionable:PTRansition", {Number}, Set<Questionable, &TSCPIRegisters::SetPositiveTransition>},
    {"STATus:QUEStionable:PTRansition?", {}, Answer<Questionable, &TSCPIRegisters::PositiveTransition>},
    {"STATus:QUEStionable:LIMit[:EVENt]?", {}, Answer<Limit, &TSCPIRegisters::Event>},
    {"STATus:QUEStionable:LIMit:CONDition?", {}, Answer<Limit, &TSCPIRegisters::Condition>},
    {"STATus:QUEStionable:LIMit:ENABle", {Number}, Set<Limit, &TSCPIRegisters::SetEnable>},
    {"STATus:QUEStionable:LIMit:ENABle?", {}, Answer<Limit, &TSCPIRegisters::Enable>},
    {"STATus:QUEStionable:LIMit:NTRansition", {Number}, Set<Limit, &TSCPIRegisters::SetNegativeTransition>},
    {"STATus:QUEStionable:LIMit:NTRansition?", {}, Answer<Limit, &TSCPIRegisters::NegativeTransition>},
    {"STATus:QUEStionable:LIMit:PTRansition", {Number}, Set<Limit, &TSCPIRegisters::SetPositiveTransition>},
    {"STATus:QUEStionable:LIMit:PTRansition?", {}, Answer<Limit, &TSCPIRegisters::PositiveTransition>},
    {"STATus:QUEStionable:LIMit:CHANnel#[:EVENt]?", {}, Answer<LimitChannel, &TSCPIRegisters::Event>},
    {"STATus:QUEStionable:LIMit:CHANnel#:CONDition?", {}, Answer<LimitChannel, &TSCPIRegisters::Condition>},
    {"STATus:QUEStionable:LIMit:CHANnel#:ENABle", {Number}, Set<LimitChannel, &TSCPIRegisters::SetEnable>},
    {"STATus:QUEStionable:LIMit:CHANnel#:ENABle?", {}, Answer<LimitChannel, &TSCPIRegisters::Enable>},
    {"STATus:QUEStionable:LIMit:CHANnel#:NTRansition",
     {Number},
     Set<LimitChannel, &TSCPIRegisters::SetNegativeTransition>},
    {"STATus:QUEStionable:LIMit:CHANnel#:NTRansition?", {}, Answer<LimitChannel, &TSCPIRegisters::NegativeTransition>},
    {"STATus:QUEStionable:LIMit:CHANnel#:PTRansition",
     {Number},
     Set<LimitChannel, &TSCPIRegisters::SetPositiveTransition>},
    {"STATus:QUEStionable:LIMit:CHANnel#:PTRansition?", {}, Answer<LimitChannel, &TSCPIRegisters::PositiveTransition>},
    {"STATus:QUEStionable:RLIMit[:EVENt]?", {}, Answer<RippleLimit, &TSCPIRegisters::Event>},
    {"STATus:QUEStionable:RLIMit:CONDition?", {}, Answer<RippleLimit, &TSCPIRegisters::Condition>},
    {"STATus:QUEStionable:RLIMit:ENABle", {Number}, Set<RippleLimit, &TSCPIRegisters::SetEnable>},
    {"STATus:QUEStionable:RLIMit:ENABle?", {}, Answer<RippleLimit, &TSCPIRegisters::Enable>},
    {"STATus:QUEStionable:RLIMit:NTRansition", {Number}, Set<RippleLimit, &TSCPIRegisters::SetNegativeTransition>},
    {"STATus:QUEStionable:RLIMit:NTRansition?", {}, Answer<RippleLimit, &TSCPIRegisters::NegativeTransition>},
    {"STATus:QUEStionable:RLIMit:PTRansition", {Number}, Set<RippleLimit, &TSCPIRegisters::SetPositiveTransition>},
    {"STATus:QUEStionable:RLIMit:PTRansition?", {}, Answer<RippleLimit, &TSCPIRegisters::PositiveTransition>},
    {"STATus:QUEStionable:RLIMit:CHANnel#[:EVENt]?", {}, Answer<RippleLimitChannel, &TSCPIRegisters::Event>},
    {"STATus:QUEStionable:RLIMit:CHANnel#:CONDition?", {}, Answer<RippleLimitChannel, &TSCPIRegisters::Condition>},
    {"STATus:QUEStionable:RLIMit:CHANnel#:ENABle", {Number}, Set<RippleLimitChannel, &TSCPIRegisters::SetEnable>},
    {"STATus:QUEStionable:RLIMit:CHANnel#:ENABle?", {}, Answer<RippleLimitChannel, &TSCPIRegisters::Enable>},
    {"STATus:QUEStionable:RLIMit:CHANnel#:NTRansition",
     {Number},
     Set<RippleLimitChannel, &TSCPIRegisters::SetNegativeTransition>},
    {"STATus:QUEStionable:RLIMit:CHANnel#:NTRansition?",
     {},
     Answer<RippleLimitChannel, &TSCPIRegisters::NegativeTransition>},
    {"STATus:QUEStionable:RLIMit:CHANnel#:PTRansition",
     {Number},
     Set<RippleLimitChannel, &TSCPIRegisters::SetPositiveTransition>},
    {"STATus:QUEStionable:RLIMit:CHANnel#:PTRansition?",
     {},
     Answer<RippleLimitChannel, &TSCPIRegisters::PositiveTransition>},
};

}  // namespace

std::span<const TCommandRow> StatusCommands() {
    return Rows;
}
