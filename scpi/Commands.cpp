#include "scpi/Commands.h"

#include "scpi/CommandTable.h"

std::span<const std::span<const TCommandRow>> ScpiSubjects() {
    static const std::span<const TCommandRow> subjects[] = {
        CommonCommands(),   StatusCommands(),    SystemCommands(),     TriggerCommands(),    SourceCommands(),
        TraceCommands(),    MarkerCommands(),    LimitCommands(),      TimeDomainCommands(), FixtureCommands(),
        AnalysisCommands(), StimulusCommands(),  CollectionCommands(), CorrectionCommands(), OffsetCommands(),
        KitCommands(),      CalModuleCommands(), DisplayCommands(),    FileCommands(),
    };
    return subjects;
}

const TCommandTable& ScpiCommands() {
    static const TCommandTable table(ScpiSubjects());
    return table;
}
