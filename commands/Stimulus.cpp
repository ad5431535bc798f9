#include "commands/Stimulus.h"

#include "model/Range.h"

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
