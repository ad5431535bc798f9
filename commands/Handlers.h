#pragma once

#include <cmath>
#include <functional>
#include <span>
#include <type_traits>

#include "commands/RemoteCall.h"
#include "commands/Select.h"

// Handlers of remote commands, made of functions of the model, for both remote doors:
//
//     {"CALCulate#[:SELected]:SMOothing[:STATe]", {Boolean}, OfActiveTrace<&TMeasurement::SetSmoothing>},
//
// The function gets the object that the name of the command tells. What it takes besides is the parameter of the
// command, what it returns is the answer; a command lasts as long as the task that it returns. Words arrive as an
// enumeration in their order, or as the text of their short form.

struct TProgram;

// The objects that the numbers in a name stand for. They throw the errors of commands/Select.h.
TRangeView& ChannelOf(TRemoteCall& call);
TMeasurement& ActiveTraceOf(TRemoteCall& call);
TMeasurement& TraceOf(TRemoteCall& call);
TRange& RangeOf(TRemoteCall& call);
// The trace that the first number in the name stands for, in the channel that this client worked with last.
TMeasurement& TraceOfLastChannel(TRemoteCall& call);
// A port of a channel, as the model counts them.
struct TRangePort {
    TRange& Range;
    int Port;
};
TRangePort PortOf(TRemoteCall& call);
// What there is one of, whatever the name says.
TProgram& ProgramOf(TRemoteCall& call);
TScanner& ScannerOf(TRemoteCall& call);
TCalKitsModule& KitsOf(TRemoteCall& call);

// For a command that measures what is connected at that moment: it lasts as long as the procedure, which ends when the
// client leaves. Nobody would know afterwards what was measured, and whoever measures next would find it busy.
void AwaitProcedure(TRemoteCall& call, QCoro::Task<> procedure);

// An answer that is sent as text even to clients that want their data binary.
template <class T>
struct TAsText {
    T Numbers;
};

// A setting of a trace or a channel, to be answered.
template <auto Field>
constexpr auto Setting = [](const auto& object) { return object.Settings().*Field; };

template <auto Field>
constexpr auto PortSetting = [](TRangePort at) { return (at.Range.Settings().*Field)[static_cast<size_t>(at.Port)]; };

// Functions of the stimulus that count in a unit of their own: `Unit` is what the client calls one of them.
template <auto F, double Unit>
constexpr auto SetIn = [](TRange& range, double value) { std::invoke(F, range, value / Unit); };
template <auto F, double Unit>
constexpr auto GetIn = [](TRange& range) { return std::invoke(F, range) * Unit; };

namespace Handlers {

// The type of what a function takes besides its object.
template <class R, class O, class V, bool N>
std::decay_t<V> ValueOf(R (O::*)(V) noexcept(N));
template <class R, class O, class V, bool N>
std::decay_t<V> ValueOf(R (*)(O, V) noexcept(N));
template <class F>
auto ValueOf(F lambda) -> decltype(ValueOf(+lambda));

template <class T>
T Parameter(const TRemoteCall& call) {
    if constexpr (std::is_same_v<T, bool>)
        return call.ParamBool();
    else if constexpr (std::is_same_v<T, int>)
        return call.ParamInteger();
    else if constexpr (std::is_same_v<T, uint32_t>)
        return call.ParamUnsigned();
    else if constexpr (std::is_same_v<T, double>)
        return call.ParamLevel();
    else if constexpr (std::is_enum_v<T>)
        return static_cast<T>(call.ParamWordIndex());
    else if constexpr (std::is_same_v<T, QString>)
        return call.ParamText();
    else
        return call.ParamNumberList();
}

template <class T>
void Answer(TRemoteCall& call, const T& value) {
    if constexpr (std::is_same_v<T, bool>)
        call.WriteBoolAnswer(value);
    else if constexpr (std::is_same_v<T, int>)
        call.WriteIntegerAnswer(value);
    else if constexpr (std::is_same_v<T, double>)
        call.WriteRealAnswer(value);
    else if constexpr (std::is_same_v<T, QString>)
        call.WriteAnswerText(value);
    else if constexpr (std::is_convertible_v<const T&, std::span<const int>>)
        call.WriteIntegersAnswer(value);
    else if constexpr (requires { value.Numbers; })
        call.WriteArrayAnswer(value.Numbers, false);
    else
        call.WriteArrayAnswer(value);
}

template <class T>
QCoro::Task<> AnswerResult(TRemoteCall& call, QCoro::Task<T> task) {
    const T result = co_await task;
    Answer(call, result);
}

template <auto F, class... A>
void Call(TRemoteCall& call, A&&... arguments) {
    using R = std::invoke_result_t<decltype(F), A...>;
    if constexpr (std::is_void_v<R>)
        std::invoke(F, std::forward<A>(arguments)...);
    else if constexpr (std::is_same_v<R, QCoro::Task<>>)
        call.Await(std::invoke(F, std::forward<A>(arguments)...));
    else if constexpr (requires(R task) { AnswerResult(call, std::move(task)); })
        call.Await(AnswerResult(call, std::invoke(F, std::forward<A>(arguments)...)));
    else
        Answer(call, std::invoke(F, std::forward<A>(arguments)...));
}

template <auto F, class O>
void Run(TRemoteCall& call, O (*find)(TRemoteCall&)) {
    if constexpr (std::is_invocable_v<decltype(F), O>) {
        Call<F>(call, find(call));
    } else {
        // A wrong parameter is an error before a wrong number in the name.
        const auto value = Parameter<decltype(ValueOf(F))>(call);
        Call<F>(call, find(call), value);
    }
}

}  // namespace Handlers

// `Find` makes of the name the object that the function gets.
template <auto Find, auto F>
void Of(TRemoteCall& call) {
    Handlers::Run<F>(call, Find);
}
template <auto F>
constexpr auto OfChannel = Of<ChannelOf, F>;
template <auto F>
constexpr auto OfActiveTrace = Of<ActiveTraceOf, F>;
template <auto F>
constexpr auto OfTrace = Of<TraceOf, F>;
template <auto F>
constexpr auto OfRange = Of<RangeOf, F>;
template <auto F>
constexpr auto OfPort = Of<PortOf, F>;
template <auto F>
constexpr auto OfProgram = Of<ProgramOf, F>;
template <auto F>
constexpr auto OfScanner = Of<ScannerOf, F>;

// Frequencies are megahertz to the model.
constexpr double MHz = 1e6;
template <auto F>
constexpr auto SetMHz = OfRange<SetIn<F, MHz>>;
// To the millihertz: a span of 200 Hz is what is left of two large numbers.
template <auto F>
constexpr auto GetMHz = OfRange<[](TRange& range) { return std::round(std::invoke(F, range) * 1e9) / 1e3; }>;

// Accepted, and then nothing but the channel is looked at.
constexpr auto CheckChannel = OfChannel<[](TRangeView&) {}>;
// Known, but nothing that the instrument can do: "Execution error" every time.
[[noreturn]] void Refuse(TRemoteCall& call);
