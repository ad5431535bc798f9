#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "scpi/CommandRow.h"
#include "scpi/Parameters.h"

// Finds the row that a command means, and its parameters. Pure functions on bytes.

// A command as its handler gets it.
struct TParsedCommand {
    const TCommandRow* Row = nullptr;
    uint32_t Suffixes[3] = {1, 1, 1};  // of the header, in its order
    TParam Parameters[4];
};

// A program message while its commands are carried out one by one. Each has its own: others run while one waits.
struct TMessageState {
    std::string Message;
    size_t Cursor = 0;
    // The header that the following ones continue, up to its last ":".
    std::string Path = {};
    bool First = true;
};

// What clients can send, as a tree of keywords. The rows belong to the caller.
class TCommandTable {
public:
    explicit TCommandTable(std::span<const std::span<const TCommandRow>> families);

    // The command at the cursor, which moves behind it. Returns 0; NoCommand at the end of the message; else the number
    // of the error, as the error queue takes it.
    int ParseCommand(TMessageState& state, TParsedCommand& command) const;
    static constexpr int NoCommand = 199;

    // The row of a whole header and the numbers in it: 0, 110 for an unknown one, 130 for a number outside 1 to 99.
    int MatchHeader(std::string_view header, TParsedCommand& command) const;

private:
    struct TNode {
        std::string_view Keyword = {};
        bool HasSuffix = false;
        const TCommandRow* Set = nullptr;
        const TCommandRow* Query = nullptr;
        std::vector<TNode> Children = {};
    };

    static void Enter(const TCommandRow& row, std::string_view pattern, TNode& node);
    static TNode& Child(TNode& node, std::string_view keyword, bool hasSuffix);
    static bool Walk(const TNode& node, std::string_view header, bool query, int suffixCount, TParsedCommand& command);

    TNode FRoot;
};
