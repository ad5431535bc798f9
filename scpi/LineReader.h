#pragma once

#include <string>
#include <string_view>

// Cuts what a client sends into lines, however it is chopped, and holds no more of it than one line may have.
class TLineReader {
public:
    // A line of this many bytes, or more, is dropped.
    static constexpr size_t MaxLine = 1 << 20;

    enum class TResult { None, Line, TooLong };

    void Append(std::string_view bytes) { FBytes.append(bytes); }

    // The next line, without its newline. TooLong tells once of a line that was dropped. None: it takes more bytes.
    // Append only then, or the limit does not hold.
    TResult Next(std::string& line);

private:
    std::string FBytes;
    size_t FStart = 0;    // of the present line
    size_t FScanned = 0;  // no newline before this
    bool FDiscarding = false;
};
