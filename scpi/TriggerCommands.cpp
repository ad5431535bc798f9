#include "scpi/Commands.h"

using namespace ParamSpecs;

static constexpr TCommandRow Rows[] = {
    {"ABORt"},
    {"INITiate#:CONTinuous", {Boolean}},
    {"INITiate#:CONTinuous?"},
    {"INITiate#[:IMMediate]"},
    {"TRIGger[:SEQuence][:IMMediate]"},
    {"TRIGger[:SEQuence]:SINGle"},
    {"TRIGger[:SEQuence]:SOURce", {Word("INTernal|EXTernal|MANual|BUS|ENCoder")}},
    {"TRIGger[:SEQuence]:SOURce?"},
    {"TRIGger[:SEQuence]:WAIT", {Word("HOLD|MEASure|WAIT")}},
    {"TRIGger[:SEQuence]:STATus?"},
    {"TRIGger[:SEQuence]:POINt", {Boolean}},
    {"TRIGger[:SEQuence]:POINt?"},
    {"TRIGger[:SEQuence]:EXTernal:SLOPe", {Word("POSitive|NEGative")}},
    {"TRIGger[:SEQuence]:EXTernal:SLOPe?"},
    {"TRIGger[:SEQuence]:EXTernal:DELay", {Seconds}},
    {"TRIGger[:SEQuence]:EXTernal:DELay?"},
    {"TRIGger[:SEQuence]:EXTernal:POSition", {Word("BSAM|BSET")}},
    {"TRIGger[:SEQuence]:EXTernal:POSition?"},
    {"TRIGger:OUTPut:STATe", {Boolean}},
    {"TRIGger:OUTPut:STATe?"},
    {"TRIGger:OUTPut:POLarity", {Word("POSitive|NEGative")}},
    {"TRIGger:OUTPut:POLarity?"},
    {"TRIGger:OUTPut:FUNCtion", {Word("ASAM|BSAM|BSET|RTRG|ESWP|MEAS|PLIM")}},
    {"TRIGger:OUTPut:FUNCtion?"},
    {"TRIGger:OUTPut:IMMEdiate", {Boolean, Boolean}},
    {"TRIGger:OUTPut:PWIDth", {Seconds}},
    {"TRIGger:OUTPut:PWIDth?"},
    {"TRIGger[:SEQuence]:ENCoder:RESet"},
    {"TRIGger[:SEQuence]:ENCoder:VERsion?"},
    {"TRIGger[:SEQuence]:ENCoder:COUNter?"},
    {"TRIGger[:SEQuence]:ENCoder:STARt", {Number}},
    {"TRIGger[:SEQuence]:ENCoder:STARt?"},
    {"TRIGger[:SEQuence]:ENCoder:STEP", {Number}},
    {"TRIGger[:SEQuence]:ENCoder:STEP?"},
    {"TRIGger[:SEQuence]:ENCoder:SKIP?"},
};

std::span<const TCommandRow> TriggerCommands() {
    return Rows;
}
