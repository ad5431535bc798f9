#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "foundation/Event.h"
#include "instrument/PointSettings.h"

// What the rest of the program asks of the synthesizers, whatever the family of the analyzer. Frequencies in MHz,
// powers in dBm.

// Service sweeps measure at the frequencies of the factory data: from point First on they go up from Start by Step.
struct TServiceBand {
    int First;
    double Start, Step;
};

// Where a model can measure. One without a planner has a range too, so that its channels can be shown.
struct TStimulusLimits {
    double MinFrequency = 1, MaxFrequency = 1000;
    double FrequencyStep = 1e-6;
    double IFAccuracy = 0;
    double IntermediateFrequency = 0;
    double MinPower = 0, MaxPower = 0, DefaultPower = 0;
    std::span<const TServiceBand> ServiceGrid{};  // empty: all points at the start
};

// How ports 1 and 2 (0 and 1) follow the stimulus in a sweep with a frequency offset.
struct TFrequencyOffset {
    struct TPort {
        int Multiplier = 1, Divider = 1;
        double Offset = 0;
        double Adjustment = 0;  // measured, comes on top

        bool operator==(const TPort&) const = default;
    };
    std::array<TPort, 2> Ports{};
    double Lowest = 0, Highest = 0;  // of the analyzer

    // To find an adjustment: all ports stand where they are wanted at the stimulus Around, but for this one, which is
    // as far away as the stimulus.
    struct TSearch {
        size_t Port;
        double Around;

        bool operator==(const TSearch&) const = default;
    };
    std::optional<TSearch> Search{};

    double PortFrequency(size_t port, double f) const noexcept;
    double AdjustedFrequency(size_t port, double f) const noexcept {
        if (Search) return PortFrequency(port, Search->Around) + (port == Search->Port ? f - Search->Around : 0);
        return PortFrequency(port, f) + Ports[port].Adjustment;
    }
    // The stimulus for a PortFrequency; a port that stands still gives back its own frequency.
    double StimulusFrequency(size_t port, double fPort) const noexcept;
    // How far a port has to move when port 1 does by 1.
    double Follows(size_t port) const noexcept;

    bool operator==(const TFrequencyOffset&) const = default;
};

// Where a port works for a stimulus, with an offset or without.
inline double FrequencyAtPort(const std::optional<TFrequencyOffset>& offset, int port, double f) noexcept {
    return offset ? offset->AdjustedFrequency(static_cast<size_t>(port), f) : f;
}

// The frequencies of a point's synthesizers, without the intermediate one. A source that cannot be set to its own
// exactly takes the receiver along: by so much for each hertz.
struct TPortFrequencies {
    TPortFrequencies(const std::optional<TFrequencyOffset>& offset, int port, double f) noexcept
        : Source(FrequencyAtPort(offset, 0, f)),
          Receiver(FrequencyAtPort(offset, port, f)),
          Follows(offset ? offset->Follows(static_cast<size_t>(port)) : 1) {}

    double Source, Receiver, Follows;
};

// A list of points to be planned.
struct TPointRequest {
    std::vector<double> Frequency;             // stimulus, in the order of the sweep; at least one
    std::optional<TFrequencyOffset> Offset{};  // none: source and receiver at the stimulus
    // The first and the last point are in the list in any case; this one tells that the last need not be.
    bool LastMayBeMissing = false;

    bool operator==(const TPointRequest&) const = default;
};

// The outcome. It never changes, so that all who have asked for the same list can hold it.
struct TPointPlan {
    TPointRequest Request;
    uint64_t Revision = 0;  // of the planner

    std::vector<double> Frequency;  // of the points that there are
    std::vector<int> Missing;       // the others: the synthesizers cannot be set to them. Indexes of the request
    // For each point. With a frequency offset port 1 and port 2 are measured one after the other, each with settings of
    // its own; otherwise the second ones are empty.
    std::array<TPointSettings, 2> Settings;

    // What a pass of the sweep is measured with. Empty when the points have no settings of this family.
    template <class T>
    std::span<const T> SettingsOf(int pass) const noexcept {
        const auto* settings = std::get_if<std::vector<T>>(&Settings[Request.Offset && pass == 1 ? 1 : 0]);
        return settings ? std::span<const T>(*settings) : std::span<const T>();
    }
};

// The planner of a family. For the main thread. By itself it is that of a model of which only the name is known: points
// exist without settings.
class TPointPlanner {
public:
    TPointPlanner() = default;
    virtual ~TPointPlanner() = default;
    TPointPlanner(const TPointPlanner&) = delete;
    TPointPlanner& operator=(const TPointPlanner&) = delete;

    // They change with the planner's settings: ask each time.
    virtual TStimulusLimits Limits() const { return {}; }

    // Grows with every change of a setting: points and command frames made before are out of date.
    uint64_t Revision() const noexcept { return FRevision; }

    // Who asks for a list that somebody else still holds gets the same plan, at no cost.
    std::shared_ptr<const TPointPlan> Plan(TPointRequest request);

    TEvent<> OnSettingsApplied;  // the instrument measures otherwise: points must be planned and measured anew

protected:
    void SettingsChanged() noexcept { ++FRevision; }

    // Fills the settings of a plan; Frequency is that of the request. PlanEach does most of it.
    virtual void PlanSettings(TPointPlan& /*plan*/) const {}

private:
    uint64_t FRevision = 1;
    std::vector<std::weak_ptr<const TPointPlan>> FPlans;
};
