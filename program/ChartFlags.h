#pragma once

// Display switches that belong to the state of the program, not to its look.
struct TChartFlags {
    bool DisableFrequencyLabel = false;  // charts do not tell at which frequencies they were measured
    bool FixedGrid = false;              // ten equal columns in place of lines at round values
};
