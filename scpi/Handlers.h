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
// returns is the answer. Words arrive as an enumeration in their order, or as the text of their short form.

// The objects that the numbers in a header name. They throw the errors of commands/Select.h.
TRangeView& ChannelOf(TDeviceFunctions& session);
TMeasurement& ActiveTraceOf(TDeviceFunctions& session);
TMeasurement& TraceOf(TDeviceFunctions& session);

// An answer that is sent as text even to clients that want their data binary.
template <class T>
struct TAsText {
    T Numbers;
};

// A setting of a trace, to be answered.
template <auto Field>
constexpr auto Setting = [](TMeasurement& trace) { return trace.Settings().*Field; };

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
        return session.ParamWord();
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
    else if constexpr (requires { value.Numbers; })
        session.WriteArrayAnswer(value.Numbers, false);
    else
        session.WriteArrayAnswer(value);
}

template <auto F, class O>
void Run(TDeviceFunctions& session, O (*find)(TDeviceFunctions&)) {
    if constexpr (!std::is_invocable_v<decltype(F), O>) {
        // A wrong parameter is an error before a wrong number in the header.
        const auto value = Parameter<decltype(ValueOf(F))>(session);
        std::invoke(F, find(session), value);
    } else if constexpr (std::is_void_v<std::invoke_result_t<decltype(F), O>>) {
        std::invoke(F, find(session));
    } else {
        Answer(session, std::invoke(F, find(session)));
    }
}

}  // namespace Handlers

template <auto F>
void OfChannel(TDeviceFunctions& session) {
    Handlers::Run<F>(session, ChannelOf);
}
template <auto F>
void OfActiveTrace(TDeviceFunctions& session) {
    Handlers::Run<F>(session, ActiveTraceOf);
}
template <auto F>
void OfTrace(TDeviceFunctions& session) {
    Handlers::Run<F>(session, TraceOf);
}
