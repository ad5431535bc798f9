#include "commands/Handlers.h"
#include "commands/TraceData.h"
#include "commands/Traces.h"
#include "foundation/TextConversions.h"
#include "scpi/Commands.h"
#include "traces/TraceNames.h"

using namespace ParamSpecs;

namespace {

void Select(TMeasurement& trace) {
    trace.View().TraceList().SetActiveIndex(trace.Index());
}

constexpr TCommandRow Rows[] = {
    {"CALCulate#:PARameter:COUNt",
     {Number},
     OfChannel<[](TRangeView& view, uint32_t n) { SetTraceCount(view, ToInt(n)); }>},
    {"CALCulate#:PARameter:COUNt?", {}, OfChannel<[](TRangeView& view) { return view.TraceList().Count(); }>},
    {"CALCulate#:PARameter#:DEFine",
     {Word("S11|S21|S31|S41|S22|S32|S42|A|B|R|R1|R2|T11|T31|T41|T22|T32|T42")},
     OfTrace<&SetParameterByName>},
    {"CALCulate#:PARameter#:DEFine?", {}, OfTrace<&ParameterName>},
    {"CALCulate#:PARameter#:SELect", {}, OfTrace<Select>},
    {"CALCulate#:PARameter#:SPORt", {Number}, OfTrace<[](TMeasurement&, int) {}>},
    {"CALCulate#:PARameter#:SPORt?", {}, OfTrace<[](TMeasurement&) { return 1; }>},
    {"CALCulate#[:SELected]:FORMat",
     {Word("MLOGarithmic|PHASe|GDELay|SLINear|SLOGarithmic|SCOMplex|SMITh|SADMittance|PLINear|PLOGarithmic|POLar|"
           "MLINear|SWR|REAL|IMAGinary|UPHase")},
     OfActiveTrace<&SetFormatByName>},
    {"CALCulate#[:SELected]:FORMat?", {}, OfActiveTrace<&FormatName>},
    {"CALCulate#[:SELected]:DATA:FDATa?", {}, OfActiveTrace<FormattedData>},
    {"CALCulate#[:SELected]:DATA:FMEMory?", {}, OfActiveTrace<MemoryFormattedData>},
    {"CALCulate#[:SELected]:DATA:SDATa?", {}, OfActiveTrace<ComplexData>},
    {"CALCulate#[:SELected]:DATA:SMEMory?", {}, OfActiveTrace<MemoryComplexData>},
    {"CALCulate#:TRACe#:DATA:FDATa?", {}, OfTrace<FormattedData>},
    {"CALCulate#:TRACe#:DATA:FMEMory?", {}, OfTrace<MemoryFormattedData>},
    {"CALCulate#:TRACe#:DATA:SDATa?", {}, OfTrace<ComplexData>},
    {"CALCulate#:TRACe#:DATA:SMEMory?", {}, OfTrace<MemoryComplexData>},
    {"CALCulate#[:SELected]:DATA:FDATa", {List}, OfActiveTrace<SetFormattedData>},
    {"CALCulate#[:SELected]:DATA:FMEMory", {List}, OfActiveTrace<SetMemoryFormattedData>},
    {"CALCulate#[:SELected]:DATA:SDATa", {List}, OfActiveTrace<SetComplexData>},
    {"CALCulate#[:SELected]:DATA:SMEMory", {List}, OfActiveTrace<SetMemoryComplexData>},
    {"CALCulate#:TRACe#:DATA:FDATa", {List}, OfTrace<SetFormattedData>},
    {"CALCulate#:TRACe#:DATA:FMEMory", {List}, OfTrace<SetMemoryFormattedData>},
    {"CALCulate#:TRACe#:DATA:SDATa", {List}, OfTrace<SetComplexData>},
    {"CALCulate#:TRACe#:DATA:SMEMory", {List}, OfTrace<SetMemoryComplexData>},
    {"CALCulate#[:SELected]:DATA:XAXis?", {}, OfActiveTrace<StimulusAxis>},
    {"CALCulate#:TRACe#:DATA:XAXis?", {}, OfTrace<StimulusAxis>},
    {"CALCulate#[:SELected]:MATH:FUNCtion",
     {Word("NORMal|SUBTract|DIVide|ADD|MULTiply")},
     OfActiveTrace<&SetDataMathByName>},
    {"CALCulate#[:SELected]:MATH:FUNCtion?", {}, OfActiveTrace<&DataMathName>},
    {"CALCulate#[:SELected]:MATH:MEMorize", {}, OfActiveTrace<MemorizeTrace>},
    {"CALCulate#[:SELected]:MATH:DELete", {}, OfActiveTrace<[](TMeasurement& trace) { trace.Memories().DeleteAll(); }>},
    {"CALCulate#[:SELected]:SMOothing:APERture", {Number}, OfActiveTrace<&TMeasurement::SetSmoothingAperture>},
    {"CALCulate#[:SELected]:SMOothing:APERture?", {}, OfActiveTrace<Setting<&TTraceSettings::SmoAperture>>},
    {"CALCulate#[:SELected]:SMOothing[:STATe]", {Boolean}, OfActiveTrace<&TMeasurement::SetSmoothing>},
    {"CALCulate#[:SELected]:SMOothing[:STATe]?", {}, OfActiveTrace<Setting<&TTraceSettings::Smoothing>>},
    {"CALCulate#[:SELected]:CORRection:EDELay:TIME", {Seconds}, OfActiveTrace<&TMeasurement::SetElectricalDelay>},
    {"CALCulate#[:SELected]:CORRection:EDELay:TIME?", {}, OfActiveTrace<Setting<&TTraceSettings::ElectricalDelay>>},
    {"CALCulate#[:SELected]:CORRection:OFFSet:PHASe", {Degrees}, OfActiveTrace<&TMeasurement::SetPhaseOffset>},
    {"CALCulate#[:SELected]:CORRection:OFFSet:PHASe?", {}, OfActiveTrace<Setting<&TTraceSettings::PhaseOffset>>},
    {"CALCulate#[:SELected]:CORRection:STATus?", {}, OfActiveTrace<&TMeasurement::GetCorrectionStatus>},
    {"CALCulate#:TRACe#:CORRection:STATus?", {}, OfTrace<&TMeasurement::GetCorrectionStatus>},
    {"CALCulate#[:SELected]:CONVersion:FUNCtion",
     {Word("IMPedance|ADMittance|INVersion|CONJugation")},
     OfActiveTrace<&SetConversionByName>},
    {"CALCulate#[:SELected]:CONVersion:FUNCtion?", {}, OfActiveTrace<&ConversionName>},
    {"CALCulate#[:SELected]:CONVersion[:STATe]", {Boolean}, OfActiveTrace<&TMeasurement::SetConversionOn>},
    {"CALCulate#[:SELected]:CONVersion[:STATe]?", {}, OfActiveTrace<Setting<&TTraceSettings::ConversionOn>>},
};

}  // namespace

std::span<const TCommandRow> TraceCommands() {
    return Rows;
}
