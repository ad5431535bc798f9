#include "commands/Handlers.h"
#include "commands/Kits.h"
#include "scpi/Commands.h"

using namespace ParamSpecs;
using namespace Qt::StringLiterals;

namespace {

// All channels share the kits, but the one that a client names must exist. Only labels are set through any.
TCalKitsModule& KitsOfChannel(TRemoteCall& call) {
    ChannelOf(call);
    return KitsOf(call);
}
template <auto F>
constexpr auto OfKits = Of<KitsOfChannel, F>;

template <auto Kits>
TCalStd& StandardOf(TRemoteCall& call) {
    return Standard(Kits(call), call.Suffix(1));
}
template <auto F>
constexpr auto OfStandard = Of<StandardOf<KitsOfChannel>, F>;

template <TStdTerm Term>
constexpr auto SetTerm = OfStandard<[](TCalStd& standard, double value) { SetKitTerm(standard, Term, value); }>;
template <TStdTerm Term>
constexpr auto GetTerm = OfStandard<[](TCalStd& standard) { return KitTerm(standard, Term); }>;

// The order of the standards is fixed.
template <TKitStandard Standard>
constexpr auto AnswerOrder = OfKits<[](TCalKitsModule&) { return static_cast<int>(Standard) + 1; }>;

// Clients call measured data "none of these".
void SetType(TCalStd& standard, const QString& word) {
    standard.SetTypeKeyword(word == u"NONE" ? u"DATA"_s : word);
}

constexpr TCommandRow Rows[] = {
    {"SENSe#:CORRection:COLLect:CKIT:LABel",
     {String},
     Of<KitsOf, [](TCalKitsModule& kits, const QString& text) { kits.Kits.ActiveKit().SetLabel(text); }>},
    {"SENSe#:CORRection:COLLect:CKIT:LABel?",
     {},
     OfKits<[](TCalKitsModule& kits) { return kits.Kits.ActiveKit().Label(); }>},
    {"SENSe#:CORRection:COLLect:CKIT:ORDer:LOAD", {Number, Number}, CheckChannel},
    {"SENSe#:CORRection:COLLect:CKIT:ORDer:LOAD?", {Number}, AnswerOrder<TKitStandard::Load>},
    {"SENSe#:CORRection:COLLect:CKIT:ORDer:OPEN", {Number, Number}, CheckChannel},
    {"SENSe#:CORRection:COLLect:CKIT:ORDer:OPEN?", {Number}, AnswerOrder<TKitStandard::Open>},
    {"SENSe#:CORRection:COLLect:CKIT:ORDer:SHORt", {Number, Number}, CheckChannel},
    {"SENSe#:CORRection:COLLect:CKIT:ORDer:SHORt?", {Number}, AnswerOrder<TKitStandard::Short>},
    {"SENSe#:CORRection:COLLect:CKIT:ORDer:THRU", {Number, Number, Number}, CheckChannel},
    {"SENSe#:CORRection:COLLect:CKIT:ORDer:THRU?", {Number, Number}, AnswerOrder<TKitStandard::Thru>},
    {"SENSe#:CORRection:COLLect:CKIT:RESet", {}, OfKits<&TCalKitsModule::ResetActiveKit>},
    {"SENSe#:CORRection:COLLect:CKIT[:SELect]",
     {Number},
     OfKits<[](TCalKitsModule& kits, int n) { kits.Kits.SelectKit(n - 1); }>},
    {"SENSe#:CORRection:COLLect:CKIT[:SELect]?",
     {},
     OfKits<[](TCalKitsModule& kits) { return kits.Kits.ActiveIndex() + 1; }>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:ARBitrary", {Ohms}, OfStandard<[](TCalStd&, double) {}>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:ARBitrary?", {}, OfStandard<[](TCalStd&) { return 0.0; }>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:C0", {Farads}, SetTerm<&TCalStdValues::C0>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:C0?", {}, GetTerm<&TCalStdValues::C0>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:C1", {Farads}, SetTerm<&TCalStdValues::C1>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:C1?", {}, GetTerm<&TCalStdValues::C1>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:C2", {Farads}, SetTerm<&TCalStdValues::C2>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:C2?", {}, GetTerm<&TCalStdValues::C2>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:C3", {Farads}, SetTerm<&TCalStdValues::C3>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:C3?", {}, GetTerm<&TCalStdValues::C3>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:DELay", {Seconds}, SetTerm<&TCalStdValues::OffsetDelay>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:DELay?", {}, GetTerm<&TCalStdValues::OffsetDelay>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:L0", {Henries}, SetTerm<&TCalStdValues::L0>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:L0?", {}, GetTerm<&TCalStdValues::L0>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:L1", {Henries}, SetTerm<&TCalStdValues::L1>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:L1?", {}, GetTerm<&TCalStdValues::L1>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:L2", {Henries}, SetTerm<&TCalStdValues::L2>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:L2?", {}, GetTerm<&TCalStdValues::L2>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:L3", {Henries}, SetTerm<&TCalStdValues::L3>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:L3?", {}, GetTerm<&TCalStdValues::L3>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:LABel", {String}, Of<StandardOf<KitsOf>, &TCalStd::SetName>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:LABel?",
     {},
     OfStandard<[](TCalStd& standard) { return standard.Value().Name; }>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:LOSS", {Number}, SetTerm<&TCalStdValues::OffsetLoss>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:LOSS?", {}, GetTerm<&TCalStdValues::OffsetLoss>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:TYPE", {Word("OPEN|SHORt|LOAD|THRU|NONE")}, OfStandard<SetType>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:TYPE?", {}, OfStandard<&TCalStd::TypeKeyword>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:Z0", {Ohms}, SetTerm<&TCalStdValues::OffsetZ0>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:Z0?", {}, GetTerm<&TCalStdValues::OffsetZ0>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:FMAXimum", {Hertz}, SetTerm<&TCalStdValues::Fmax>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:FMAXimum?", {}, GetTerm<&TCalStdValues::Fmax>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:FMINimum", {Hertz}, SetTerm<&TCalStdValues::Fmin>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:FMINimum?", {}, GetTerm<&TCalStdValues::Fmin>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:MEDIa", {Word("COAX|WAVE")}, OfStandard<&TCalStd::SetStdMedia>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:MEDIa?", {}, OfStandard<[](TCalStd& standard) {
         return standard.Value().StdMedia == TStdMedia::Waveguide ? u"WAVE"_s : u"COAX"_s;
     }>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:HWRatio", {Number}, SetTerm<&TCalStdValues::HWRatio>},
    {"SENSe#:CORRection:COLLect:CKIT:STAN#:HWRatio?", {}, GetTerm<&TCalStdValues::HWRatio>},
};

}  // namespace

std::span<const TCommandRow> KitCommands() {
    return Rows;
}
