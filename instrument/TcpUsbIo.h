#pragma once

#include <netinet/in.h>

#include <atomic>
#include <chrono>
#include <mutex>
#include <thread>

#include "instrument/UsbIo.h"

// A USB device of another computer, reached through the USB server that runs there. Every object has one connection of
// its own, which either carries requests or, once a stream was started, the raw frames of one pipe.
//
// Connecting and each request take 5 seconds at most. Any failure closes the connection; Open makes a new one.
class TTCPUSBIO : public TAbstractUSBIO {
public:
    explicit TTCPUSBIO(const TUsbRoute& route);
    ~TTCPUSBIO() override;

    // True when the server answered. Without such a device there, every later request fails.
    bool Open(const QByteArray& name) override;
    TObstacle Obstacle() const noexcept override { return TObstacle::NoServer; }
    void Close() override;
    std::optional<TUsbIds> GetDeviceIDs() override;
    int VendorRequest(uint8_t request, uint16_t value, uint16_t index, bool in, std::span<uint8_t> data) override;
    bool StartWriteStream(int frameSize) override;
    bool StartReadStream(int frameSize) override;
    bool WriteBlock(std::span<const uint8_t> data) override;
    int ReadBlock(std::span<uint8_t> buffer) override;
    void AbortPipe(TPipe pipe) override;
    void Stop() override;
    std::shared_ptr<TAbstractUSBIO> ForThread() override;

    // For the connection that only listens: devices that come and go at the server.
    bool SubscribeNotifications();
    // Waits without limit. The code of the change; empty when the connection has ended.
    std::optional<int> WaitNotification();
    // Whether Stop() was called, or is called within this time.
    bool Stopped(std::chrono::milliseconds wait = {}) const;

private:
    using TDeadline = std::chrono::steady_clock::time_point;

    struct TMessage {
        uint8_t Code = 0;
        uint8_t SubCode = 0;
        uint32_t Handle = 0;
        uint16_t Argument1 = 0;
        uint16_t Argument2 = 0;
        uint16_t WantedLength = 0;
        uint16_t PayloadLength = 0;
    };

    // All are called with FConnection locked.
    std::optional<in_addr> FindServer(TDeadline deadline) const;
    bool Connect();
    void CloseSocket();
    bool OpenDevice(bool fresh);
    bool StartStream(uint8_t code, int frameSize);
    std::optional<TMessage> Exchange(const TMessage& request, std::span<const uint8_t> out, std::span<uint8_t> in,
                                     bool testStatus = true);
    std::optional<TMessage> ReceiveMessage(std::span<uint8_t> payload, TDeadline deadline);
    bool Send(std::span<const uint8_t> data, TDeadline deadline);
    size_t Receive(std::span<uint8_t> buffer, TDeadline deadline);
    bool ReceiveAll(std::span<uint8_t> buffer, TDeadline deadline);
    bool WaitFor(short event, TDeadline deadline) const;

    const TUsbRoute FRoute;
    const int FStopSignal;  // an eventfd, readable from Stop() on: every wait looks at it
    std::mutex FConnection;
    std::atomic<bool> FStreaming = false;
    QByteArray FName;  // set by Open only
    int FSocket = -1;
    std::optional<uint32_t> FHandle;
    size_t FFrameSize = 0;
};

// Listens to a server and passes its notifications on to the main thread, until it is destroyed there. A server that is
// away or silent is tried again; its return counts as a device that arrives.
class TNotificationThread : public TUsbWatch {
public:
    TNotificationThread(const TUsbRoute& route, THandler handler);
    ~TNotificationThread() override;

private:
    void Listen();

    TTCPUSBIO FTransport;
    std::thread FThread;
};
