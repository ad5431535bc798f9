#pragma once

#include <libusb.h>

#include <condition_variable>
#include <mutex>

#include "instrument/UsbIo.h"

class TUsbContext;

// Where the two bulk pipes of an analyzer are: endpoints 0x06 (write) and 0x85 (read) of one interface.
struct TPipeInterface {
    int Interface = 0;
    int AltSetting = 0;
};
// None for devices that have no such pipes: calibration modules, and analyzers whose firmware does not run yet.
std::optional<TPipeInterface> FindPipeInterface(const libusb_config_descriptor& configuration);

// A USB device of this computer. Its name is its place on the bus, as in "1-4.2": the same device keeps it when it
// comes back with another identity. While it is open, no other program can use it.
class TLibUsbIO : public TAbstractUSBIO {
public:
    ~TLibUsbIO() override;

    // Waits up to 2 seconds for the right to use the device: the system grants it a little after the device came.
    bool Open(const QByteArray& name) override;
    TObstacle Obstacle() const noexcept override { return FObstacle; }
    void Close() override;
    std::optional<TUsbIds> GetDeviceIDs() override;
    int VendorRequest(uint8_t request, uint16_t value, uint16_t index, bool in, std::span<uint8_t> data) override;
    bool StartWriteStream(int) override { return HasPipes(); }
    bool StartReadStream(int) override { return HasPipes(); }
    bool WriteBlock(std::span<const uint8_t> data) override;
    int ReadBlock(std::span<uint8_t> buffer) override;
    void AbortPipe(TPipe pipe) override;
    void Stop() override;

private:
    // One transfer at a time on each endpoint, all endpoints at once.
    struct TTransfer {
        explicit TTransfer(std::mutex& mutex) : Mutex(mutex), Usb(libusb_alloc_transfer(0)) {}
        ~TTransfer() { libusb_free_transfer(Usb); }

        std::mutex Busy;  // held during a transfer, taken before Mutex
        std::mutex& Mutex;
        std::condition_variable Wake;
        libusb_transfer* const Usb;
        bool InFlight = false;
    };

    static void LIBUSB_CALL TransferDone(libusb_transfer* usb);
    libusb_device_handle* OpenWhenAllowed(libusb_device* device);
    // The bytes moved; -1 when the transfer did not end well. `prepare` fills in the transfer.
    template <class F>
    int Run(TTransfer& transfer, F prepare);
    int RunBulk(TTransfer& transfer, uint8_t endpoint, uint8_t* data, size_t size);
    void Cancel(const TTransfer& transfer);  // with FMutex locked
    bool HasPipes();

    std::shared_ptr<TUsbContext> FContext;
    std::mutex FMutex;  // never held while a device is opened or closed: libusb then waits for its callbacks
    std::condition_variable FStopWake;
    bool FStopped = true;
    libusb_device_handle* FHandle = nullptr;
    TUsbIds FIds;
    TPipeInterface FInterface;
    bool FHasPipes = false;
    TObstacle FObstacle = TObstacle::None;
    TTransfer FControl{FMutex};
    TTransfer FWrite{FMutex};
    TTransfer FRead{FMutex};
};

// All attached devices; an empty list when the computer has no USB.
std::vector<TUsbName> ListLocalUsb();

class TLocalUsbWatch : public TUsbWatch {
public:
    explicit TLocalUsbWatch(THandler handler);
    ~TLocalUsbWatch() override;

private:
    std::shared_ptr<TUsbContext> FContext;
};
