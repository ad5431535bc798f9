#pragma once

#include <QString>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "scpi/CommandRow.h"

// The parameters of remote commands: from the bytes behind a header to values. Pure functions. Those that parse return
// 0, or the number of an error as the error queue takes it.

// A parsed parameter. Numbers are kept as they were written, exactly: mantissa x 10^exponent.
struct TParam {
    TParamKind Kind = TParamKind::None;
    TUnitKind Unit = TUnitKind::None;  // what a number carried
    bool Negative = false;
    int Exponent = 0;  // -43 .. 43
    uint64_t Mantissa = 0;
    int WordIndex = 0;            // also of a boolean: 0 or 1
    std::string Text;             // of a string, without its quotes
    std::vector<double> Numbers;  // of a list, up to the first range
};

// Parses all that stands behind a header. What is not there stays TParamKind::None.
int ParseParameters(const TCommandRow& row, std::string_view text, TParam (&parameters)[4]);

// The accessors convert for handlers. They throw TAbortError: 104 for another kind of parameter, 106 for an overflow.
double ParamDouble(const TParam& parameter);
// The same with MINimum and MAXimum, as -1E100 and 1E100, and with powers in dBm whatever their unit.
double ParamLevel(const TParam& parameter);
// The digits of a fraction are cut off. The sign is not looked at: -5 is 5.
uint32_t ParamUnsigned(const TParam& parameter);
int ParamInteger(const TParam& parameter);
bool ParamBool(const TParam& parameter);
int ParamWordIndex(const TParam& parameter);
const std::vector<double>& ParamNumberList(const TParam& parameter);
QString ParamString(const TParam& parameter);

// Number `index` of the words in `words`, as the short or the long form in any letter case; -1 when it is not among
// them.
int MatchWord(std::string_view words, std::string_view text);
// The short form of word number `index` of them.
QString ShortForm(std::string_view words, int index);
// The length of the short form of a keyword: its capitals and digits.
size_t ShortFormLength(std::string_view keyword);
// Whether `text` is the short or the long form of `keyword`.
bool MatchKeyword(std::string_view keyword, std::string_view text);

constexpr bool IsBlank(char c) {
    return c >= 1 && c <= 32;
}
