#include "automation/Members.h"
#include "commands/MarkerHandlers.h"

namespace {

constexpr TMemberRow Rows[] = {
    {"CALCulate.SELected.MARKer.ACTivate", ActivateMarkerOfName},
    {"CALCulate.SELected.MARKer.COUPle", GetMarkerCouple, SetMarkerCouple},
    {"CALCulate.SELected.MARKer.STATe", MarkerOfNameExists, SwitchMarkerOfName},
    {"CALCulate.SELected.MARKer.X", OfMarker<&TMarker::GetX>, OfMarker<&TMarker::SetX>},
    {"CALCulate.SELected.MARKer.Y",
     OfMarkerPlace<[](TMarkerPlace place) { return MarkerValue(place.Trace, place.Number); }>},
    {"CALCulate.SELected.MARKer.SET_", OfMarker<&TMarker::MarkerToByName>},
    {"CALCulate.SELected.MARKer.COUNt", OfMarkerList<&TMarkerList::GetCount>, OfActiveTrace<SetMarkerCount>},
    {"CALCulate.SELected.MARKer.REFerence.STATe", OfMarkerList<&TMarkerList::EnableReference>,
     OfMarkerList<&TMarkerList::SetReferenceEnabled>},

    {"CALCulate.SELected.MARKer.BWIDth.DATA",
     OfMarkerPlace<[](TMarkerPlace place) { return BandwidthData(place.Trace, place.Number); }>},
    {"CALCulate.SELected.MARKer.BWIDth.STATe", OfMarkerList<&TMarkerList::BandwidthSearch>,
     OfMarkerList<&TMarkerList::SetBandwidthSearch>},
    {"CALCulate.SELected.MARKer.BWIDth.THReshold", GetBandwidthThreshold, SetBandwidthThreshold},
    {"CALCulate.SELected.MARKer.BWIDth.TYPE", OfMarkerList<&TMarkerList::GetBandwidthTypeName>,
     OfMarkerList<&TMarkerList::SetBandwidthTypeName>},
    {"CALCulate.SELected.MARKer.BWIDth.REFerence", OfMarkerList<&TMarkerList::GetBandwidthRefName>,
     OfMarkerList<&TMarkerList::SetBandwidthRefName>},

    {"CALCulate.SELected.MARKer.FUNCtion.EXECute", OfMarker<&TMarker::ExecuteSearch>},
    {"CALCulate.SELected.MARKer.FUNCtion.PEXCursion", GetMarkerResponse<&TMarker::PeakExcursion>,
     SetMarkerResponse<&TMarker::SetPeakExcursion>},
    {"CALCulate.SELected.MARKer.FUNCtion.PPOLarity", OfMarker<&TMarker::GetPeakPolarityName>,
     OfMarker<&TMarker::SetPeakPolarityName>},
    {"CALCulate.SELected.MARKer.FUNCtion.TARGet", GetMarkerResponse<&TMarker::TargetValue>,
     SetMarkerResponse<&TMarker::SetTargetValue>},
    {"CALCulate.SELected.MARKer.FUNCtion.TRACking", OfMarker<&TMarker::Tracking>, OfMarker<&TMarker::SetTracking>},
    {"CALCulate.SELected.MARKer.FUNCtion.TTRansition", OfMarker<&TMarker::GetTargetTransitionName>,
     OfMarker<&TMarker::SetTargetTransitionName>},
    {"CALCulate.SELected.MARKer.FUNCtion.TYPE", OfMarker<&TMarker::GetSearchTypeName>,
     OfMarker<&TMarker::SetSearchTypeName>},
    {"CALCulate.SELected.MARKer.FUNCtion.DOMain.STARt", GetSearchBound<&TMarker::SearchStart>,
     SetSearchBound<&TMarker::SetSearchStart>},
    {"CALCulate.SELected.MARKer.FUNCtion.DOMain.STATe", GetSearchRange, SetSearchRange},
    {"CALCulate.SELected.MARKer.FUNCtion.DOMain.STOP", GetSearchBound<&TMarker::SearchStop>,
     SetSearchBound<&TMarker::SetSearchStop>},
    {"CALCulate.SELected.MARKer.FUNCtion.DOMain.COUPle", OfChannel<[](TRangeView&) { return false; }>,
     OfChannel<[](TRangeView&, bool) {}>},

    {"CALCulate.SELected.MSTatistics.DATA", OfActiveTrace<StatisticsData>},
    {"CALCulate.SELected.MSTatistics.STATe", OfMarkerList<&TMarkerList::Statistics>,
     OfMarkerList<&TMarkerList::SetStatisticsOn>},
    {"CALCulate.SELected.MSTatistics.DOMain.STATe", OfMarkerList<&TMarkerList::StatRange>,
     OfMarkerList<&TMarkerList::SetStatRangeOn>},
    {"CALCulate.SELected.MSTatistics.DOMain.MARKer.STARt", GetMarkerNumber<&TMarkerList::StatStart>,
     SetMarkerNumber<&TMarkerList::SetStatStart>},
    {"CALCulate.SELected.MSTatistics.DOMain.MARKer.STOP", GetMarkerNumber<&TMarkerList::StatStop>,
     SetMarkerNumber<&TMarkerList::SetStatStop>},
};

}  // namespace

std::span<const TMemberRow> MarkerMembers() {
    return Rows;
}
