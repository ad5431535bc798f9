#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "tests/support/Duts.h"
#include "tests/support/FakeUsbServer.h"

// An electronic calibration module for tests that behaves like hardware. It is a second device at the fake USB server,
// and a device under test:
//
//     TSimulatedModule module(server, 3);
//     analyzer.Connect(module.Ports("BA"), 1, 2);      // its port B at port 1, its port A at port 2
//     ...calibrate with the module...
//     analyzer.Connect(Duts::Random(2, 7), 1, 2);
//     ...sweep, and compare with analyzer.S(...)...
//
// Its standards are not ideal. Its memory tells what they are, with checksums, at the temperature of the factory; they
// drift with the temperature as its thermal data say, when it has any. After switching it needs time to settle: as the
// delays of the program, a hundredth of the real one while there is a simulated analyzer.
class TSimulatedModule {
public:
    // The model codes of the device header: 0 to 20.
    TSimulatedModule(TFakeUsbServer& server, int modelCode, uint32_t seed = 1);
    ~TSimulatedModule();
    TSimulatedModule(const TSimulatedModule&) = delete;
    TSimulatedModule& operator=(const TSimulatedModule&) = delete;

    // Some of its ports, as a device with the ports in this order.
    TDut Ports(std::string_view letters) const;
    int PortCount() const;

    int State() const;                    // of its switches, 0 to 25; -1: what it was told last is none of its states
    void SetTemperature(double celsius);  // 25 at first, as in the factory it was 23

    // What is at an address of the memory, for faults in it.
    QByteArray Memory(uint32_t address, int length) const;
    void SetMemory(uint32_t address, const QByteArray& bytes);

    // As with a TSimulatedAnalyzer.
    void UnplugAfterMemoryBytes(int count);
    void ShortenReads(int after, int count);
    void Unplug();
    void PlugAgain();
    // Wrong use, such as a transfer over the end of a page.
    std::vector<std::string> TakeComplaints();

private:
    struct TState;
    const std::shared_ptr<TState> FState;
};
