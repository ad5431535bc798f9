#include <algorithm>

#include "scpi/Session.h"

namespace {

struct TErrorRow {
    int Code;
    int Number;
    QStringView Text;
};

// What clients read for the program's own numbers. Those that the standard knows have its negative ones.
constexpr TErrorRow SCPIErrorTable[] = {
    {101, 101, u"Unmatched quote"},
    {102, 102, u"Unmatched bracket"},
    {103, 103, u"Invalid value in numeric list"},
    {104, -104, u"Data type error"},
    {105, -105, u"GET not allowed"},
    {106, 106, u"Numeric parameter overflow"},
    {107, 107, u"Wrong units in numeric data"},
    {108, -108, u"Parameter not allowed"},
    {109, -109, u"Missing parameter"},
    {110, -110, u"Command header error"},
    {114, -114, u"Header suffix out of range"},
    {115, 115, u"Input buffer is full"},
    {130, -130, u"Suffix eror"},
    {201, 201, u"Invalid channel index"},
    {202, 202, u"Invalid trace index"},
    {203, 203, u"Invalid marker index"},
    {204, 204, u"Marker is not active"},
    {205, 205, u"Invalid save type specifier"},
    {206, 206, u"Invalid sweep type specifier"},
    {207, 207, u"Invalid trigger source specifier"},
    {208, 208, u"Invalid measurement parameter specifier"},
    {209, 209, u"Invalid format specifier"},
    {210, 210, u"Invalid data math specifier"},
    {211, -211, u"Trigger ignored"},
    {213, -213, u"Init ignored"},
    {214, 214, u"Invalid limit data"},
    {215, 215, u"Invalid segment data"},
    {216, 216, u"Invalid standard type specifier"},
    {217, 217, u"Invalid conversion specifier"},
    {218, 218, u"Invalid gating shape specifier"},
    {219, 219, u"Invalid gating type specifier"},
    {220, -220, u"Parameter error"},
    {221, 221, u"Invalid port index"},
    {222, -222, u"Data out of range"},
    {224, -224, u"Illegal parameter value"},
    {239, 239, u"TRIG:SING interrupted"},
    {256, -256, u"File name not found"},
    {302, 302, u"Status reporting system error"},
    {310, -310, u"System error"},
    {403, 403, u"Query ignored"},
    {404, 404, u"Query truncated"},
    {410, -410, u"Query INTERRUPTED"},
    {420, -420, u"Query UNTERMINATED"},
};

struct TErrorGroup {
    uint8_t EventStatusBit;
    TErrorRow Other;  // for codes that the table lacks
};

const TErrorGroup& GroupOf(int code) {
    static constexpr TErrorGroup command{0x20, {0, -100, u"Command error"}};
    static constexpr TErrorGroup execution{0x10, {0, -200, u"Execution error"}};
    static constexpr TErrorGroup device{0x08, {0, -300, u"Device-specific error"}};
    static constexpr TErrorGroup query{0x04, {0, -400, u"Query error"}};
    switch (code / 100) {
        case 1:
            return command;
        case 3:
            return device;
        case 4:
            return query;
        default:
            return execution;
    }
}

constexpr size_t MaxErrors = 100;

bool IsErrorCode(int code) {
    return code >= 100 && code <= 499;
}

}  // namespace

void TDeviceFunctions::QueueError(int code) {
    const TErrorGroup& group = GroupOf(code);
    SetEventStatusRegister(FEventStatusRegister | group.EventStatusBit);
    if (FErrorQueue.size() > MaxErrors) return;
    if (FErrorQueue.size() == MaxErrors) {
        FErrorQueue.push_back({-350, QStringLiteral("Error queue overflow")});
    } else {
        const auto row = std::ranges::find(SCPIErrorTable, code, &TErrorRow::Code);
        const TErrorRow& error = row != std::end(SCPIErrorTable) ? *row : group.Other;
        FErrorQueue.push_back({error.Number, error.Text.toString()});
    }
    SetStatusByteBits(0x04, true);
}

void TDeviceFunctions::ReportResult(const TAbortError& error) {
    // Some numbers come in the form that automation clients get.
    const int inner = (error.Number & 0xFFFF) - 0x200;
    QueueError(IsErrorCode(error.Number) ? error.Number : IsErrorCode(inner) ? inner : 200);
}

void TDeviceFunctions::ClearErrorQueue() {
    FErrorQueue.clear();
    SetStatusByteBits(0x04, false);
}

TScpiError TDeviceFunctions::NextError() {
    if (FErrorQueue.empty()) return {0, QStringLiteral("No error")};
    TScpiError error = std::move(FErrorQueue.front());
    FErrorQueue.pop_front();
    if (FErrorQueue.empty()) SetStatusByteBits(0x04, false);
    return error;
}
