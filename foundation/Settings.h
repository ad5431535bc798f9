#pragma once

#include "foundation/FastIni.h"

// What the program knows from one run to the next, as it was at the start: System/Setup.dat. Each part of the program
// has a section there.
class TSettings : public TFastIni {
public:
    // A file that cannot be read is reported. The program starts with the defaults then, and the file stays as it is.
    TSettings();

    // There was no file: the program runs for the first time.
    bool IsNew() const noexcept { return FNew; }

private:
    bool FNew;
};
