#pragma once

#include <span>

#include "scpi/CommandRow.h"

class TCommandTable;

// All that clients can send. Each subject has a source with its rows: a command, its parameters and what it does.
const TCommandTable& ScpiCommands();

// The subjects, as ScpiCommands() joins them.
std::span<const std::span<const TCommandRow>> ScpiSubjects();

std::span<const TCommandRow> AnalysisCommands();    // analysis functions of a trace
std::span<const TCommandRow> CalModuleCommands();   // the electronic calibration module
std::span<const TCommandRow> CollectionCommands();  // calibration by measuring standards
std::span<const TCommandRow> CommonCommands();      // what every instrument offers, and the form of the answers
std::span<const TCommandRow> CorrectionCommands();  // error terms, port extension, system impedance
std::span<const TCommandRow> DisplayCommands();     // windows, colours, scales, printing
std::span<const TCommandRow> FileCommands();        // files
std::span<const TCommandRow> FixtureCommands();     // de-embedding, embedding, port impedances
std::span<const TCommandRow> KitCommands();         // calibration kits
std::span<const TCommandRow> LimitCommands();       // limit, ripple and peak tests
std::span<const TCommandRow> MarkerCommands();      // markers, their searches, statistics between them
std::span<const TCommandRow> OffsetCommands();      // frequency offset, cables, the vector voltmeter
std::span<const TCommandRow> SourceCommands();      // output power and its correction, the reference frequency
std::span<const TCommandRow> StatusCommands();      // the status registers
std::span<const TCommandRow> StimulusCommands();    // frequencies, points, segments, bandwidth, averaging
std::span<const TCommandRow> SystemCommands();      // the instrument as a whole, its clock, its service data
std::span<const TCommandRow> TimeDomainCommands();  // transform to the time domain, gating
std::span<const TCommandRow> TraceCommands();       // what a trace measures and shows, its data
std::span<const TCommandRow> TriggerCommands();     // sweeping and triggering
