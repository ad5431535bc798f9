#include "scpi/Commands.h"

using namespace ParamSpecs;

static constexpr TCommandRow Rows[] = {
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:CENTer", {Seconds}},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:CENTer?"},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:SHAPe", {Word("MAXimum|WIDE|NORMal|MINimum")}},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:SHAPe?"},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:SPAN", {Seconds}},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:SPAN?"},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:STARt", {Seconds}},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:STARt?"},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:STATe", {Boolean}},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:STATe?"},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:STOP", {Seconds}},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME:STOP?"},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME[:TYPE]", {Word("BPASs|NOTCh")}},
    {"CALCulate#[:SELected]:FILTer[:GATE]:TIME[:TYPE]?"},
    {"CALCulate#[:SELected]:TRANsform:TIME:CENTer", {Seconds}},
    {"CALCulate#[:SELected]:TRANsform:TIME:CENTer?"},
    {"CALCulate#[:SELected]:TRANsform:TIME:IMPulse:WIDTh", {Seconds}},
    {"CALCulate#[:SELected]:TRANsform:TIME:IMPulse:WIDTh?"},
    {"CALCulate#[:SELected]:TRANsform:TIME:KBESsel", {Number}},
    {"CALCulate#[:SELected]:TRANsform:TIME:KBESsel?"},
    {"CALCulate#[:SELected]:TRANsform:TIME:LPFRequency"},
    {"CALCulate#[:SELected]:TRANsform:TIME:SPAN", {Seconds}},
    {"CALCulate#[:SELected]:TRANsform:TIME:SPAN?"},
    {"CALCulate#[:SELected]:TRANsform:TIME:STARt", {Seconds}},
    {"CALCulate#[:SELected]:TRANsform:TIME:STARt?"},
    {"CALCulate#[:SELected]:TRANsform:TIME:STATe", {Boolean}},
    {"CALCulate#[:SELected]:TRANsform:TIME:STATe?"},
    {"CALCulate#[:SELected]:TRANsform:TIME:STEP:RTIMe", {Seconds}},
    {"CALCulate#[:SELected]:TRANsform:TIME:STEP:RTIMe?"},
    {"CALCulate#[:SELected]:TRANsform:TIME:STIMulus", {Word("IMPulse|STEP")}},
    {"CALCulate#[:SELected]:TRANsform:TIME:STIMulus?"},
    {"CALCulate#[:SELected]:TRANsform:TIME:STOP", {Seconds}},
    {"CALCulate#[:SELected]:TRANsform:TIME:STOP?"},
    {"CALCulate#[:SELected]:TRANsform:TIME[:TYPE]", {Word("BPASs|LPASs")}},
    {"CALCulate#[:SELected]:TRANsform:TIME[:TYPE]?"},
    {"CALCulate#[:SELected]:TRANsform:TIME:UNIT", {Word("SEConds|METers|FEET")}},
    {"CALCulate#[:SELected]:TRANsform:TIME:UNIT?"},
    {"CALCulate#[:SELected]:TRANsform:TIME:REFLection:TYPE", {Word("RTR|OWAY")}},
    {"CALCulate#[:SELected]:TRANsform:TIME:REFLection:TYPE?"},
};

std::span<const TCommandRow> TimeDomainCommands() {
    return Rows;
}
