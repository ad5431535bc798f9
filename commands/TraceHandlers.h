#pragma once

#include "commands/Handlers.h"

// Handlers of remote commands for the active trace that count in units of the trace, for both remote doors: clients
// send and read SI units.

// Times, or the metres or feet that the trace shows.
template <void (TMeasurement::*Set)(double)>
constexpr auto SetTime = OfActiveTrace<[](TMeasurement& trace, double time) { (trace.*Set)(trace.TimeFromSI(time)); }>;
template <double (TMeasurement::*Get)() const>
constexpr auto GetTime = OfActiveTrace<[](TMeasurement& trace) { return trace.TimeToSI((trace.*Get)()); }>;

// Values on the vertical axis, of a trace that has a number.
template <void (TMeasurement::*Set)(double)>
constexpr auto SetResponse =
    OfTrace<[](TMeasurement& trace, double value) { (trace.*Set)(trace.ResponseFromSI(value)); }>;
template <double (TMeasurement::*Get)() const>
constexpr auto GetResponse = OfTrace<[](TMeasurement& trace) { return trace.ResponseToSI((trace.*Get)()); }>;

// The place of the whole limit table.
constexpr auto SetLimitStimulusOffset = OfActiveTrace<[](TMeasurement& trace, double value) {
    trace.LimitLine().SetRelativeArgument(trace.StimulusFromSI(value));
}>;
constexpr auto GetLimitStimulusOffset =
    OfActiveTrace<[](TMeasurement& trace) { return trace.StimulusToSI(trace.LimitLine().RelativeArgument()); }>;
constexpr auto SetLimitResponseOffset = OfActiveTrace<[](TMeasurement& trace, double value) {
    trace.LimitLine().SetRelativeValue(trace.ResponseFromSI(value));
}>;
constexpr auto GetLimitResponseOffset =
    OfActiveTrace<[](TMeasurement& trace) { return trace.ResponseToSI(trace.LimitLine().RelativeValue()); }>;

// Whether the ranges of analysis functions are those of the active trace, for all traces of the channel.
constexpr auto SetDomainCouple = OfChannel<[](TRangeView& view, bool on) { view.TraceList().SetDomainCouple(on); }>;
constexpr auto GetDomainCouple = OfChannel<[](TRangeView& view) { return view.TraceList().FunctionDomainCouple(); }>;
