#include "commands/Stimulus.h"

#include "foundation/RemoteErrors.h"
#include "model/Range.h"
#include "procedures/Procedures.h"
#include "program/Program.h"

std::vector<double> PointFrequencies(const TRange& range) {
    std::vector<double> frequencies = range.Points().Frequency;
    for (double& frequency : frequencies) frequency *= 1e6;
    return frequencies;
}

std::vector<double> PortFrequencies(const TRange& range, int port) {
    std::vector<double> frequencies = range.Points().Frequency;
    for (double& frequency : frequencies) frequency = range.PortFrequency(port, frequency) * 1e6;
    return frequencies;
}

void SetPortStart(TRange& range, int port, double hz) {
    range.SetPortStartFrequency(port, hz / 1e6);
}

void SetPortStop(TRange& range, int port, double hz) {
    range.SetPortStopFrequency(port, hz / 1e6);
}

QCoro::Task<> AdjustOffset(TProgram& program, TRange& range) {
    const bool done = co_await program.Procedures.Calibrator.FrequencyOffsetAdjust(&range);
    RefuseUnless(done);
}
