#pragma once

#include <mutex>
#include <string>
#include <vector>

// Takes the place of libusb in this test program. One device, at place "3-1.4", sends back what is written to it.
// Transfers complete in the thread that handles events, with the lock held that opening and closing need: whoever waits
// wrongly hangs here as with the real library.
struct TFakeBus {
    std::mutex Mutex;      // of all members
    int Denials = 0;       // so many openings fail for missing rights
    bool Claimed = false;  // by another program
    int Vendor = 0x1234;
    bool ShortWrites = false;
    bool PipesInSecondSetting = false;
    bool HasPipes = true;
    std::vector<std::string> Log;  // what was done to the device

    void Plug(bool plugged);
};
extern TFakeBus FakeBus;
