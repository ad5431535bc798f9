#pragma once

#include <functional>
#include <span>
#include <type_traits>

#include "commands/Select.h"
#include "scpi/Session.h"

// Handlers of commands, made of functions of the model:
//
//     {"CALCulate#[:SELected]:SMOothing[:STATe]", {Boolean}, OfActiveTrace<&TMeasurement::SetSmoothing>},
//
// The function gets the object that the header names. What it takes besides is the parameter of the command, what it
// returns is the answer; the next command waits for the end of a task. Words arrive as an enumeration in their order,
// or as the text of their short form.

struct TMainModule;

// The objects that the numbers in a header name. They throw the errors of commands/Select.h.
TRangeView& ChannelOf(TDeviceFunctions& session);
TMeasurement& ActiveTraceOf(TDeviceFunctions& session);
TMeasurement& TraceOf(TDeviceFunctions& session);
TRange& RangeOf(TDeviceFunctions& session);
// The trace that the first number in the header names, in the channel that this client worked with last.
TMeasurement& TraceOfLastChannel(TDeviceFunctions& session);
// A port of a channel, as the model counts them.
struct TRangePort {
    TRange& Range;
    int Port;
};
TRangePort PortOf(TDeviceFunctions& session);
// What there is one of, whatever the header says.
TMainModule& ProgramOf(TDeviceFunctions& session);
TScanner& ScannerOf(TDeviceFunctions& session);
TCalKitsModule& KitsOf(TDeviceFunctions& session);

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
T Parameter(const TDeviceFunctions& session) {
    if constexpr (std::is_same_v<T, bool>)
        return session.ParamBool();
    else if constexpr (std::is_same_v<T, int>)
        return session.ParamInteger();
    else if constexpr (std::is_same_v<T, uint32_t>)
        return session.ParamUnsigned();
    else if constexpr (std::is_same_v<T, double>)
        return session.ParamLevel();
    else if constexpr (std::is_enum_v<T>)
        return static_cast<T>(session.ParamWordIndex());
    else if constexpr (std::is_same_v<T, QString>)
        return session.ParamText();
    else
        return session.ParamNumberList();
}

template <class T>
void Answer(TDeviceFunctions& session, const T& value) {
    if constexpr (std::is_same_v<T, bool>)
        session.WriteBoolAnswer(value);
    else if constexpr (std::is_same_v<T, int>)
        session.WriteIntegerAnswer(value);
    else if constexpr (std::is_same_v<T, double>)
        session.WriteRealAnswer(value);
    else if constexpr (std::is_same_v<T, QString>)
        session.WriteAnswerText(value);
    else if constexpr (std::is_convertible_v<const T&, std::span<const int>>)
        session.WriteIntegersAnswer(value);
    else if constexpr (requires { value.Numbers; })
        session.WriteArrayAnswer(value.Numbers, false);
    else
        session.WriteArrayAnswer(value);
}

template <auto F, class... A>
void Call(TDeviceFunctions& session, A&&... arguments) {
    using R = std::invoke_result_t<decltype(F), A...>;
    if constexpr (std::is_void_v<R>)
        std::invoke(F, std::forward<A>(arguments)...);
    else if constexpr (std::is_same_v<R, QCoro::Task<>>)
        session.Await(std::invoke(F, std::forward<A>(arguments)...));
    else
        Answer(session, std::invoke(F, std::forward<A>(arguments)...));
}

template <auto F, class O>
void Run(TDeviceFunctions& session, O (*find)(TDeviceFunctions&)) {
    if constexpr (std::is_invocable_v<decltype(F), O>) {
        Call<F>(session, find(session));
    } else {
        // A wrong parameter is an error before a wrong number in the header.
        const auto value = Parameter<decltype(ValueOf(F))>(session);
        Call<F>(session, find(session), value);
    }
}

}  // namespace Handlers

// `Find` makes of the header the object that the function gets.
template <auto Find, auto F>
void Of(TDeviceFunctions& session) {
    Handlers::Run<F>(session, Find);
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
template <auto F>
constexpr auto GetMHz = OfRange<GetIn<F, MHz>>;

// Accepted, and then nothing but the channel is looked at.
constexpr auto CheckChannel = OfChannel<[](TRangeView&) {}>;
// Known, but nothing that the instrument can do: "Execution error" every time.
[[noreturn]] void Refuse(TDeviceFunctions& session);
