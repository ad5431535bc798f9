#pragma once

// How pictures for files and paper are made. Part of the instrument's state.
struct TPrintOptions {
    int PrintColor = 0;         // full colours 0, grey scale 1, black and white 2
    bool PrintInverted = true;  // dark where the screen is light
    bool PrintTime = true;      // date and time in a line above the channels
};
