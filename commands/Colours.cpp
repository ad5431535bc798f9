#include "commands/Colours.h"

#include "foundation/RemoteErrors.h"
#include "foundation/TextConversions.h"

std::array<int, 3> ColourTriple(TColor colour) {
    return {GetRedValue(colour), GetGreenValue(colour), GetBlueValue(colour)};
}

TColor ColourFrom(std::span<const double> numbers) {
    if (numbers.size() != 3) throw TAbortError(RemoteErrors::Parameter);
    const auto part = [&](int i) { return static_cast<TColor>(ToInt(numbers[static_cast<size_t>(i)])); };
    return (part(0) + (part(1) << 8) + (part(2) << 16)) & 0xFFFFFF;
}
