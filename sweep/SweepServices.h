#pragma once

#include <QCoroTask>

class TRange;

// What the sweep engine asks of the calibration procedures, which stand above it. The procedures' object derives from
// this class and enters itself in TScanner::Services. Without one every answer is "nothing to do".
//
// A range may die while a task waits: look for it in the scanner again after each wait.
class TSweepServices {
public:
    virtual ~TSweepServices() = default;

    // Steps of the start-up after a connection.
    virtual QCoro::Task<> LoadFlashData() { co_return; }
    virtual QCoro::Task<> AdcAdjustment() { co_return; }
    virtual QCoro::Task<bool> VcoCalibration() { co_return false; }
    virtual QCoro::Task<> QJStartupCalibration() { co_return; }

    // The one place for work between sweeps: what the sweep of the channels waits for before its first point, for each
    // channel in it, and after its last one, before anybody hears that it has ended. Both measure by TProcedureFrame
    // with InSweep, or by TScanner::MeasureAside. Neither is called for the sweeps of a procedure. With triggers from
    // outside only a single sweep is prepared: otherwise the next one could come meanwhile, and would be lost.
    virtual QCoro::Task<> BeforeSweep(TRange* /*range*/) { co_return; }
    // True when the instrument knows better now: the sweep is measured again, without another trigger.
    virtual QCoro::Task<bool> AfterSweep() { co_return false; }

    // An answer has come for the point StepIndex() of a channel in power-measurement mode: reads the power meter,
    // finishes the point and steps on. True after the last point. A failed reading leaves the step for another try.
    virtual QCoro::Task<bool> PowerMeterCalibrationStep(TRange* /*range*/, int /*port*/) { co_return true; }

    // The power meter is wanted while some channel is in power-measurement mode.
    virtual QCoro::Task<bool> OpenPowerMeter() { co_return false; }
    virtual void ClosePowerMeter() {}
    virtual bool PowerMeterReady() { return false; }
    virtual bool PowerMeterClosing() { return false; }

    // A USB device that is not the analyzer came or went.
    virtual QCoro::Task<> CheckCalibrationModule() { co_return; }
};
