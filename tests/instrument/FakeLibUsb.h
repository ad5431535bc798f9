#pragma once

#include <unistd.h>

#include <array>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

// Takes the place of libusb in this test program. One device sends back what is written to it.
// Transfers complete in the thread that handles events, with the lock held that opening and closing need: whoever waits
// wrongly hangs here as with the real library.
struct TFakeBus {
    // Of the hubs on the way to the device. The program locks a place against all others on this computer, and this
    // test may run in several of them.
    static std::array<uint8_t, 2> Ports() {
        return {static_cast<uint8_t>(getpid() >> 8), static_cast<uint8_t>(getpid())};
    }

    std::mutex Mutex;      // of all members
    int Denials = 0;       // so many openings fail for missing rights
    bool Claimed = false;  // by another program
    int Vendor = 0x1234;
    bool ShortWrites = false;
    bool Halted = false;  // both pipes, until somebody clears it
    bool PipesInSecondSetting = false;
    bool HasPipes = true;
    std::vector<std::string> Log;  // what was done to the device

    void Plug(bool plugged);
};
extern TFakeBus FakeBus;
