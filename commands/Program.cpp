#include "commands/Program.h"

#include <vector>

#include "sweep/ScannerModule.h"
#include "traces/Channels.h"
#include "traces/Measurement.h"
#include "ui/MainModule.h"

namespace {

struct TFailures {
    std::vector<uint16_t> Limit, Ripple;
};

// Bit n of a channel's word stands for trace n, counted from 1.
TFailures FailuresOf(const TChannels& channels) {
    TFailures failures;
    for (int i = 0; i < channels.ChannelCount(); ++i) {
        const TMeasureList& traces = channels.ChannelView(i)->TraceList();
        unsigned limit = 0, ripple = 0;
        for (int t = 0; t < traces.Count(); ++t) {
            const TMeasurement& trace = *traces.GetItem(t);
            if (trace.Settings().LimitTest && !trace.LimitLine().Passed()) limit |= 2U << t;
            if (trace.Settings().RippleTest && !trace.RippleLine().Passed()) ripple |= 2U << t;
        }
        failures.Limit.push_back(static_cast<uint16_t>(limit));
        failures.Ripple.push_back(static_cast<uint16_t>(ripple));
    }
    return failures;
}

}  // namespace

TProgram::TProgram(TMainModule& main) : Main(main) {
    const TScanner& scanner = Main.ScannerModule.Scanner;
    FListeners += scanner.OnStateChange.Listen([this, &scanner] {
        const TScannerState state = scanner.State();
        Status.UpdateOperationStatus(state == TScannerState::Wait, state == TScannerState::Meas);
    });
    FListeners += scanner.OnSweepStart.Listen([this] { Status.NotifySweepStart(); });
    FListeners += scanner.OnSweepComplete.Listen([this] {
        const TFailures failures = FailuresOf(Main.Channels);
        Status.UpdateLimitStatus(failures.Limit, failures.Ripple);
    });
}
