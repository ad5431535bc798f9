#include "commands/Handlers.h"
#include "commands/Markers.h"
#include "scpi/Commands.h"

using namespace ParamSpecs;

namespace {

// Where the header places a marker. There need not be one.
struct TPlace {
    TMeasurement& Trace;
    int Number;

    TMarker& Marker() const { return ::Marker(Trace, Number); }
};

TPlace PlaceOf(TRemoteCall& call) {
    TMeasurement& trace = ActiveTraceOf(call);
    return {trace, MarkerNumber(call.Suffix(1))};
}

TMarker& MarkerOf(TRemoteCall& call) {
    return PlaceOf(call).Marker();
}

TMarkerList& MarkerListOf(TRemoteCall& call) {
    return ActiveTraceOf(call).Markers();
}

template <auto F>
constexpr auto OfPlace = Of<PlaceOf, F>;
template <auto F>
constexpr auto OfMarker = Of<MarkerOf, F>;
template <auto F>
constexpr auto OfMarkerList = Of<MarkerListOf, F>;

constexpr TCommandRow Rows[] = {
    {"CALCulate#[:SELected]:MARKer:BWIDth[:STATe]", {Boolean}, OfMarkerList<&TMarkerList::SetBandwidthSearch>},
    {"CALCulate#[:SELected]:MARKer:BWIDth[:STATe]?", {}, OfMarkerList<&TMarkerList::BandwidthSearch>},
    {"CALCulate#[:SELected]:MARKer:COUPle",
     {Boolean},
     OfChannel<[](TRangeView& view, bool on) { view.TraceList().SetMarkerCouple(on); }>},
    {"CALCulate#[:SELected]:MARKer:COUPle?",
     {},
     OfChannel<[](TRangeView& view) { return view.TraceList().MarkerCouple(); }>},
    {"CALCulate#[:SELected]:MARKer:FUNCtion:DOMain:STARt",
     {Stimulus},
     OfActiveTrace<[](TMeasurement& trace, double value) {
         ActiveMarker(trace).SetSearchStart(trace.StimulusFromSI(value));
     }>},
    {"CALCulate#[:SELected]:MARKer:FUNCtion:DOMain:STARt?",
     {},
     OfActiveTrace<[](TMeasurement& trace) { return trace.StimulusToSI(ActiveMarker(trace).SearchStart()); }>},
    {"CALCulate#[:SELected]:MARKer:FUNCtion:DOMain[:STATe]",
     {Boolean},
     OfActiveTrace<[](TMeasurement& trace, bool on) { ActiveMarker(trace).SetSearchRangeOn(on); }>},
    {"CALCulate#[:SELected]:MARKer:FUNCtion:DOMain[:STATe]?",
     {},
     OfActiveTrace<[](TMeasurement& trace) { return ActiveMarker(trace).SearchRangeOn(); }>},
    {"CALCulate#[:SELected]:MARKer:FUNCtion:DOMain:STOP",
     {Stimulus},
     OfActiveTrace<[](TMeasurement& trace, double value) {
         ActiveMarker(trace).SetSearchStop(trace.StimulusFromSI(value));
     }>},
    {"CALCulate#[:SELected]:MARKer:FUNCtion:DOMain:STOP?",
     {},
     OfActiveTrace<[](TMeasurement& trace) { return trace.StimulusToSI(ActiveMarker(trace).SearchStop()); }>},
    {"CALCulate#[:SELected]:MARKer:REFerence[:STATe]", {Boolean}, OfMarkerList<&TMarkerList::SetReferenceEnabled>},
    {"CALCulate#[:SELected]:MARKer:REFerence[:STATe]?", {}, OfMarkerList<&TMarkerList::EnableReference>},
    {"CALCulate#[:SELected]:MSTatistics:DATA?",
     {},
     OfActiveTrace<[](TMeasurement& trace) { return TAsText{StatisticsData(trace)}; }>},
    {"CALCulate#[:SELected]:MSTatistics[:STATe]", {Boolean}, OfMarkerList<&TMarkerList::SetStatisticsOn>},
    {"CALCulate#[:SELected]:MSTatistics[:STATe]?", {}, OfMarkerList<&TMarkerList::Statistics>},
    {"CALCulate#[:SELected]:MARKer:COUNt", {Number}, OfActiveTrace<SetMarkerCount>},
    {"CALCulate#[:SELected]:MARKer:COUNt?", {}, OfMarkerList<&TMarkerList::GetCount>},
    {"CALCulate#[:SELected]:MARKer:FUNCtion:DOMain:COUPle", {Boolean}, OfChannel<[](TRangeView&, bool) {}>},
    {"CALCulate#[:SELected]:MARKer:FUNCtion:DOMain:COUPle?", {}, OfChannel<[](TRangeView&) { return false; }>},
    {"CALCulate#[:SELected]:MARKer:BWIDth:TYPE",
     {Word("BPASs|NOTCh")},
     OfMarkerList<&TMarkerList::SetBandwidthTypeName>},
    {"CALCulate#[:SELected]:MARKer:BWIDth:TYPE?", {}, OfMarkerList<&TMarkerList::GetBandwidthTypeName>},
    {"CALCulate#[:SELected]:MARKer:BWIDth:REFerence",
     {Word("MAXimum|MARKer")},
     OfMarkerList<&TMarkerList::SetBandwidthRefName>},
    {"CALCulate#[:SELected]:MARKer:BWIDth:REFerence?", {}, OfMarkerList<&TMarkerList::GetBandwidthRefName>},
    {"CALCulate#[:SELected]:MSTatistics:DOMain[:STATe]", {Boolean}, OfMarkerList<&TMarkerList::SetStatRangeOn>},
    {"CALCulate#[:SELected]:MSTatistics:DOMain[:STATe]?", {}, OfMarkerList<&TMarkerList::StatRange>},
    {"CALCulate#[:SELected]:MSTatistics:DOMain[:MARKer]:STARt",
     {Number},
     OfMarkerList<[](TMarkerList& markers, int n) { markers.SetStatStart(n - 1); }>},
    {"CALCulate#[:SELected]:MSTatistics:DOMain[:MARKer]:STARt?",
     {},
     OfMarkerList<[](TMarkerList& markers) { return markers.StatStart() + 1; }>},
    {"CALCulate#[:SELected]:MSTatistics:DOMain[:MARKer]:STOP",
     {Number},
     OfMarkerList<[](TMarkerList& markers, int n) { markers.SetStatStop(n - 1); }>},
    {"CALCulate#[:SELected]:MSTatistics:DOMain[:MARKer]:STOP?",
     {},
     OfMarkerList<[](TMarkerList& markers) { return markers.StatStop() + 1; }>},
    {"CALCulate#[:SELected]:MARKer#:ACTivate",
     {},
     OfPlace<[](TPlace place) { ActivateMarker(place.Trace, place.Number); }>},
    {"CALCulate#[:SELected]:MARKer#:BWIDth:DATA?",
     {},
     OfPlace<[](TPlace place) { return TAsText{BandwidthData(place.Trace, place.Number)}; }>},
    {"CALCulate#[:SELected]:MARKer#:BWIDth:THReshold", {Response}, OfPlace<[](TPlace place, double value) {
         place.Trace.Markers().SetBandwidthValue(place.Trace.ResponseFromSI(value));
     }>},
    {"CALCulate#[:SELected]:MARKer#:BWIDth:THReshold?",
     {},
     OfPlace<[](TPlace place) { return place.Trace.ResponseToSI(place.Trace.Markers().BandwidthValue()); }>},
    {"CALCulate#[:SELected]:MARKer#:FUNCtion:EXECute", {}, OfMarker<&TMarker::ExecuteSearch>},
    {"CALCulate#[:SELected]:MARKer#:FUNCtion:PEXCursion",
     {Response},
     OfPlace<[](TPlace place, double value) { place.Marker().SetPeakExcursion(place.Trace.ResponseFromSI(value)); }>},
    {"CALCulate#[:SELected]:MARKer#:FUNCtion:PEXCursion?",
     {},
     OfPlace<[](TPlace place) { return place.Trace.ResponseToSI(place.Marker().PeakExcursion()); }>},
    {"CALCulate#[:SELected]:MARKer#:FUNCtion:PPOLarity",
     {Word("POSitive|NEGative|BOTH")},
     OfMarker<&TMarker::SetPeakPolarityName>},
    {"CALCulate#[:SELected]:MARKer#:FUNCtion:PPOLarity?", {}, OfMarker<&TMarker::GetPeakPolarityName>},
    {"CALCulate#[:SELected]:MARKer#:FUNCtion:TARGet",
     {Response},
     OfPlace<[](TPlace place, double value) { place.Marker().SetTargetValue(place.Trace.ResponseFromSI(value)); }>},
    {"CALCulate#[:SELected]:MARKer#:FUNCtion:TARGet?",
     {},
     OfPlace<[](TPlace place) { return place.Trace.ResponseToSI(place.Marker().TargetValue()); }>},
    {"CALCulate#[:SELected]:MARKer#:FUNCtion:TRACking", {Boolean}, OfMarker<&TMarker::SetTracking>},
    {"CALCulate#[:SELected]:MARKer#:FUNCtion:TRACking?", {}, OfMarker<&TMarker::Tracking>},
    {"CALCulate#[:SELected]:MARKer#:FUNCtion:TTRansition",
     {Word("POSitive|NEGative|BOTH")},
     OfMarker<&TMarker::SetTargetTransitionName>},
    {"CALCulate#[:SELected]:MARKer#:FUNCtion:TTRansition?", {}, OfMarker<&TMarker::GetTargetTransitionName>},
    {"CALCulate#[:SELected]:MARKer#:FUNCtion:TYPE",
     {Word("MAXimum|MINimum|PEAK|LPEak|RPEak|TARGet|LTARget|RTARget")},
     OfMarker<&TMarker::SetSearchTypeName>},
    {"CALCulate#[:SELected]:MARKer#:FUNCtion:TYPE?", {}, OfMarker<&TMarker::GetSearchTypeName>},
    {"CALCulate#[:SELected]:MARKer#[:STATe]",
     {Boolean},
     OfPlace<[](TPlace place, bool on) { SwitchMarker(place.Trace, place.Number, on); }>},
    {"CALCulate#[:SELected]:MARKer#[:STATe]?",
     {},
     OfPlace<[](TPlace place) { return place.Trace.Markers().MarkerExists(place.Number); }>},
    {"CALCulate#[:SELected]:MARKer#:X", {OrLimits(Stimulus)}, OfMarker<&TMarker::SetX>},
    {"CALCulate#[:SELected]:MARKer#:X?", {}, OfMarker<&TMarker::GetX>},
    {"CALCulate#[:SELected]:MARKer#:Y?",
     {},
     OfPlace<[](TPlace place) { return TAsText{MarkerValue(place.Trace, place.Number)}; }>},
    {"CALCulate#[:SELected]:MARKer#:SET", {Word("STARt|STOP|CENTer|RLEVel|DELay")}, OfMarker<&TMarker::MarkerToByName>},
};

}  // namespace

std::span<const TCommandRow> MarkerCommands() {
    return Rows;
}
