#pragma once

#include <QCoroTask>
#include <array>
#include <cstdint>
#include <limits>
#include <memory>
#include <span>
#include <vector>

#include "instrument/Frames.h"
#include "model/CalRange.h"

class TRange;
enum class TSweepPart;
struct TScannerModule;

// How one family of analyzers is driven in a sweep: its frames, its answers, its start-up and its factory data. What a
// model merely has stands in TModelFacts. The engine does the rest, the same for all.
//
// The bodies here are those of an analyzer of which nothing is known: it measures nothing, and its data are neutral.
class TFamilyDriver {
public:
    explicit TFamilyDriver(TScannerModule& module) noexcept : FModule(module) {}
    virtual ~TFamilyDriver() = default;
    TFamilyDriver(const TFamilyDriver&) = delete;
    TFamilyDriver& operator=(const TFamilyDriver&) = delete;

    // ---- Start-up

    // What follows after a connection, once the serial number is known. A step that fails does not keep the others
    // back; all end with the link.
    using TStep = QCoro::Task<> (*)(TScannerModule& module);
    virtual std::span<const TStep> StartUpSteps() const noexcept { return {}; }

    // ---- Commands

    // Appends all that measures a range once, as many passes as it takes: every settings frame before the first point
    // that needs it, and at the end the closing frame, whose answer ends the item. In power-measurement mode it is the
    // one point whose turn it is, without a closing frame. Or only the closing frame, with the settings that it needs.
    virtual void AppendFrames(TRange& /*range*/, TSweepPart /*part*/, std::vector<TCmdRequest>& /*frames*/) const {}

    // ---- Answers

    // The point that an answer is for. One beyond the end of the range is dropped.
    virtual int PointOf(const TReply& /*answer*/) const noexcept { return std::numeric_limits<int>::max(); }

    struct TReport {
        double Level = 0;  // square of the largest amplitude at a receiver that can be overloaded
        bool SyncFail = false;
    };
    // From the readings of an answer to the results of its point. May fire the events of the range.
    virtual TReport TakePoint(TRange& /*range*/, int /*point*/, const TReply& /*answer*/) { return {}; }

    // ---- Factory data, at frequencies in MHz

    // Whether the source has the power that is asked for.
    virtual bool PowerCalFailed() const { return true; }
    // How much more than its set power a measured point got because an attenuator has coarse steps, beyond what they
    // add on average, dB.
    virtual double PowerOfSteps(const TRange& /*range*/, int /*point*/) const { return 0; }
    // Whether a receiver alone reads the power at its port.
    virtual bool ReceiversReadPower() const { return false; }
    virtual double ReceiverFactorAt(double /*f*/) const { return 1; }
    // Error terms of the instrument, on their own grid; null without any.
    virtual std::shared_ptr<const TCalRange> FactoryTerms() const { return nullptr; }

protected:
    TScannerModule& FModule;
};

// One for each TModelKind, in its order.
using TFamilyDrivers = std::array<std::unique_ptr<TFamilyDriver>, 4>;
TFamilyDrivers MakeFamilyDrivers(TScannerModule& module);

std::unique_ptr<TFamilyDriver> MakeDriverZM4800(TScannerModule& module);
std::unique_ptr<TFamilyDriver> MakeDriver6207(TScannerModule& module);
std::unique_ptr<TFamilyDriver> MakeDriverQJ(TScannerModule& module);

// Steps that several families have.
namespace StartUp {
QCoro::Task<> LoadFlashData(TScannerModule& module);
QCoro::Task<> SourceOff(TScannerModule& module);  // and the reference as it is chosen
QCoro::Task<> InitHardware(TScannerModule& module);
QCoro::Task<> OverloadDetection(TScannerModule& module);
QCoro::Task<> Rebuild(TScannerModule& module);  // all channels; then trigger output and encoder
}  // namespace StartUp
