#pragma once

#include <QByteArray>
#include <QString>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "instrument/Device.h"

// The ways to an instrument: local USB, the tunnel to a USB server on another computer, and the emulated analyzer.

enum class TPipe { Write, Read };

struct TUsbIds {
    uint16_t VendorId = 0;
    uint16_t ProductId = 0;
    uint16_t Release = 0;

    bool operator==(const TUsbIds&) const = default;
};

// What keeps the program from an analyzer.
enum class TObstacle {
    None,
    NoServer,  // that answers
    NoRight,
    InUse,
    NoFirmware,
    FirmwareRefused,
    NotTheLostOne,  // it was attached beside another one, whose link was lost
};

// Which way is taken, copied from the settings: a plain value that worker threads may keep.
struct TUsbRoute {
    enum class TKind { Local, Tunnel, Demo };

    TKind Kind = TKind::Local;
    QString ServerAddress;
    uint16_t ServerPort = 0;
    int ModelIndex = 0;

    TUsbRoute() = default;
    // The way to analyzers. Implicit: wherever a route is asked for, the settings will do.
    TUsbRoute(const TDevice& device);
    // The way to calibration modules, which are real in demo mode too.
    static TUsbRoute ToModules(const TDevice& device);
};

// One USB device, open or not, with everything that belongs to its being open.
//
// All operations may be called from any thread, at the same time: one thread reads, one writes, others send vendor
// requests. Those that talk to the device block and must not be called on the main thread; Stop, ForThread and, except
// with the tunnel, AbortPipe return at once. Nothing throws; failures are results.
class TAbstractUSBIO : public std::enable_shared_from_this<TAbstractUSBIO> {
public:
    virtual ~TAbstractUSBIO() = default;

    // Opens the device of this name, one of ListUsbNames, and ends what Stop began. An open device is closed first.
    virtual bool Open(const QByteArray& name) = 0;
    // What kept the last Open from a device that is there, when it is known.
    virtual TObstacle Obstacle() const noexcept { return TObstacle::None; }
    // Ends all transfers and gives the device back. Destruction does the same.
    virtual void Close() = 0;

    // None when it has left.
    virtual std::optional<TUsbIds> GetDeviceIDs() = 0;

    // Sends `data` (in = false) or fills it (in = true). The bytes moved, which may be fewer than asked for; -1 when it
    // failed. Takes 5 seconds at most.
    virtual int VendorRequest(uint8_t request, uint16_t value, uint16_t index, bool in, std::span<uint8_t> data) = 0;

    // Before the first block: the size of the frames that will travel. False when the device has no such pipe.
    virtual bool StartWriteStream(int frameSize) = 0;
    virtual bool StartReadStream(int frameSize) = 0;

    // Waits without limit until all is sent. False when it was not, also when it was aborted or stopped.
    virtual bool WriteBlock(std::span<const uint8_t> data) = 0;
    // Waits without limit for data and returns how many bytes came, 0 included; -1 when it failed, was aborted or
    // stopped. The buffer holds a multiple of 512 bytes, so that no packet can overrun it.
    virtual int ReadBlock(std::span<uint8_t> buffer) = 0;

    // Ends the block in progress on this pipe, if there is one; later blocks travel as usual. A tunnel connection that
    // streams cannot take back what it has sent and leaves the block alone.
    virtual void AbortPipe(TPipe pipe) = 0;
    // Ends everything in progress and makes all later operations fail at once, until the next Open. So a thread that is
    // about to begin a block cannot miss it.
    virtual void Stop() = 0;

    // What a pipe thread uses to reach this open device: this object itself, or with the tunnel a second connection,
    // which is made and opened when its stream starts and closed when it is destroyed.
    virtual std::shared_ptr<TAbstractUSBIO> ForThread() { return shared_from_this(); }
};

// A transport that is not open yet.
std::shared_ptr<TAbstractUSBIO> MakeTransport(const TUsbRoute& route);

// What Open may be tried with, in the order of discovery. Local USB lists the attached devices with their ids, other
// makers' too. A server knows its devices by number only: the first that cannot be opened is the end of them, and one
// that opens but has no ids is a gap. The emulated analyzer is one device, and every program has its own.
struct TUsbName {
    QByteArray Name;
    std::optional<TUsbIds> Ids;
};
std::vector<TUsbName> ListUsbNames(const TUsbRoute& route);

enum class TUsbChange : int { Arrived = 0x8000, Removed = 0x8004 };

// Tells of USB devices that come and go, as long as it lives. The handler runs on the main thread, in a later turn of
// its event loop; never after the watch has been destroyed there.
class TUsbWatch {
public:
    using THandler = std::function<void(TUsbChange)>;

    explicit TUsbWatch(THandler handler) : FHandler(std::make_shared<const THandler>(std::move(handler))) {}
    virtual ~TUsbWatch() = default;
    TUsbWatch(const TUsbWatch&) = delete;
    TUsbWatch& operator=(const TUsbWatch&) = delete;

    // From any thread.
    void Notify(TUsbChange change) const;

private:
    std::shared_ptr<const THandler> FHandler;
};
std::unique_ptr<TUsbWatch> WatchUsb(const TUsbRoute& route, TUsbWatch::THandler handler);

// The number by which a USB server knows a pipe of this model.
int PipeNumber(TPipe pipe, const TUsbRoute& route) noexcept;
