#pragma once

#include <concepts>
#include <cstdint>
#include <string_view>

// What the rows of the command table are made of.

enum class TParamKind : uint8_t { None, Numeric, Boolean, Word, String, List };

enum class TUnitKind : uint8_t { None, V, A, OHM, W, DB, DBW, DBM, J, F, H, HZ, S, K, CEL, FAR, U, DEG };

// One parameter of a command.
struct TParamSpec {
    TParamKind Kind = TParamKind::None;
    bool Optional = false;
    bool OrNumber = false;        // a word, but a number will do as well
    uint32_t Units = 0;           // the units that a number may carry, one bit each; without any it is in the base unit
    std::string_view Words = {};  // to choose from, in the notation of patterns, parted by "|"
};

class TDeviceFunctions;
class TRemoteCall;

// What a command does: a function of commands/Handlers.h, or one that only this remote door has.
class THandler {
public:
    constexpr THandler() = default;
    constexpr THandler(void (*shared)(TRemoteCall&)) noexcept : FShared(shared) {}
    template <std::convertible_to<void (*)(TDeviceFunctions&)> F>
    constexpr THandler(F own) noexcept : FOwn(own) {}

    constexpr explicit operator bool() const noexcept { return FShared || FOwn; }
    void operator()(TDeviceFunctions& session) const;

private:
    void (*FShared)(TRemoteCall&) = nullptr;
    void (*FOwn)(TDeviceFunctions&) = nullptr;
};

// A command that clients can send.
//
// In its pattern the capitals and digits of a keyword are its short form, the small letters the rest of the long one; a
// node in brackets may be left out; "#" takes a number from 1 to 99, which is 1 when missing; queries end in "?".
struct TCommandRow {
    std::string_view Pattern;
    TParamSpec Parameters[4] = {};
    // Its parameters and suffixes stand in the session. A row without a handler is understood, and answered with
    // "Execution error".
    THandler Run = {};
};

// Parameters by what they mean to the user of the instrument.
namespace ParamSpecs {

template <class... T>
constexpr TParamSpec NumberIn(T... units) {
    return {.Kind = TParamKind::Numeric, .Units = ((1u << static_cast<int>(units)) | ... | 0u)};
}
constexpr TParamSpec Word(std::string_view words) {
    return {.Kind = TParamKind::Word, .Words = words};
}
// The number may also be MINimum or MAXimum.
constexpr TParamSpec OrLimits(TParamSpec number) {
    return {.Kind = TParamKind::Word, .OrNumber = true, .Units = number.Units, .Words = "MINimum|MAXimum"};
}
constexpr TParamSpec Optional(TParamSpec spec) {
    spec.Optional = true;
    return spec;
}

inline constexpr TParamSpec Boolean{.Kind = TParamKind::Boolean};
inline constexpr TParamSpec String{.Kind = TParamKind::String};
// Numbers parted by commas, with or without parentheses around them. Only as the last parameter.
inline constexpr TParamSpec List{.Kind = TParamKind::List};

inline constexpr TParamSpec Number = NumberIn();
inline constexpr TParamSpec Hertz = NumberIn(TUnitKind::HZ);
inline constexpr TParamSpec Seconds = NumberIn(TUnitKind::S);
inline constexpr TParamSpec Ohms = NumberIn(TUnitKind::OHM);
inline constexpr TParamSpec Farads = NumberIn(TUnitKind::F);
inline constexpr TParamSpec Henries = NumberIn(TUnitKind::H);
inline constexpr TParamSpec Decibels = NumberIn(TUnitKind::DB);
inline constexpr TParamSpec Degrees = NumberIn(TUnitKind::DEG);
inline constexpr TParamSpec Power = NumberIn(TUnitKind::DBM, TUnitKind::W, TUnitKind::DBW);
// A place on the horizontal axis of a trace, and a value on its vertical one.
inline constexpr TParamSpec Stimulus =
    NumberIn(TUnitKind::HZ, TUnitKind::S, TUnitKind::W, TUnitKind::DBM, TUnitKind::DBW);
inline constexpr TParamSpec Response = NumberIn(TUnitKind::DB, TUnitKind::DEG, TUnitKind::S, TUnitKind::U);

}  // namespace ParamSpecs
