#pragma once

#include <chrono>
#include <string>

// What the stand-in driver libraries ask the test about the sensors. They find it through the function UseSensorBench
// that each of them has beside those of the real library.
class TSensorBench {
public:
    virtual ~TSensorBench() = default;

    // The kind of sensor that is there: 0 on USB with a driver of its own, 1 on GPIB, 2 on USB through VISA.
    virtual int Sensor() = 0;
    // A reading in W, with the sensor corrected for this frequency, Hz. Negative: the sensor fails.
    virtual double Read(double frequency) = 0;
    // False while there is a signal.
    virtual bool Zero() = 0;
    // Blocks as long as the real driver does.
    virtual void Work(std::chrono::milliseconds time) = 0;
    // Until when a measurement takes that begins now.
    virtual std::chrono::steady_clock::time_point After(std::chrono::milliseconds time) = 0;
    // Something that the real driver would not forgive.
    virtual void Complain(const std::string& text) = 0;
};

using TUseSensorBench = void (*)(TSensorBench*);
