#pragma once

#include <array>
#include <optional>
#include <vector>

#include "model/CalKit.h"

class TFastIni;

// A kit file of the sibling analyzer programs. It holds up to 30 numbered standards, and for each class the numbers of
// those that may serve as open, short, load and thru: one of each is taken over, the first unless somebody chooses.
class TCalKitConverter {
public:
    // Whether the store holds such a kit.
    static bool Accepts(const TFastIni& ini);
    explicit TCalKitConverter(const TFastIni& ini);
    TCalKitConverter(const TCalKitConverter&) = delete;
    TCalKitConverter& operator=(const TCalKitConverter&) = delete;

    struct TChoice {
        std::vector<const TCalStdValues*> Candidates;
        size_t Selected = 0;
    };
    // In the order of a kit's standards.
    std::array<TChoice, KitStandardCount> Choices;

    // What the choices make; none when there is nothing to choose from.
    std::optional<TKitContent> Content() const;

private:
    QString FLabel, FDescription;
    std::array<std::optional<TCalStdValues>, 30> FStandards;
};
