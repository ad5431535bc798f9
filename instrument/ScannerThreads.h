#pragma once

#include <QByteArray>
#include <QCoroTask>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "foundation/Slot.h"
#include "instrument/Frames.h"
#include "instrument/UsbIo.h"

// The link to one analyzer: finds it, loads its firmware, and moves command frames out and answers in on two threads
// of its own. It is used on the main thread only, and never blocks it.
//
// Events come from the event loop of the main thread, never inside a call of the owner. A handler may do anything, even
// destroy the link; so may whoever waits for one of the tasks. Destroying the link closes it without an event: its
// owner knows. Threads and device then end in the background, and the next Connect(), of this or of a new link, waits
// for them.
class TScannerThreads {
public:
    // Whether the analyzer is the emulated one, at a USB server or on local USB is settled here for the life of the
    // link: changed settings of that kind are meant for the next start of the program.
    explicit TScannerThreads(TDevice& device);
    ~TScannerThreads();
    TScannerThreads(const TScannerThreads&) = delete;
    TScannerThreads& operator=(const TScannerThreads&) = delete;

    TSlot<> OnDeviceSelected;  // a running analyzer of the configured model was chosen; the threads start next
    TSlot<> OnConnected;       // frames can be sent
    TSlot<> OnModelChanged;    // the analyzer is of another model, and TDevice::ModelIndex set to it; no connection
    TSlot<> OnDisconnected;    // after Disconnect(), a failed transfer or the loss of the device
    TSlot<> OnData;            // answers came while there were none
    TSlot<> OnDevicesChanged;  // a USB device came that is not our analyzer, or one went
    TSlot<> OnSilence;         // for 10 s a resynchronisation has not been confirmed: the instrument sleeps or is lost

    // Finds an analyzer and connects to it, or loads the firmware of one that has none yet. False when connected or
    // connecting already, when nothing was found, and once the model has changed. Later arrivals of devices try again
    // by themselves. After a connection has ended, analyzers that were attached beside that one are left alone until
    // they were unplugged.
    QCoro::Task<bool> Connect();
    // What keeps the program from an analyzer, as the last search has found.
    TObstacle Obstacle() const noexcept;
    // `serial`: the number that the analyzer has got meanwhile, by which the next search knows it.
    void Disconnect(uint32_t serial = 0);
    bool Connected() const noexcept;

    // Frames go out in the order of the calls. While not connected they are dropped.
    void SendCommands(std::span<const TCmdRequest> frames);

    // Throws away everything in flight, in both directions, except the last frame for each lasting state of the
    // instrument: reference, output, trim, overload detection and trigger output. Answers to what was sent before never
    // arrive; frames sent from now on are served.
    void ResyncLink();

    // An instrument that has slept may have missed resynchronisations: only the last one has to be confirmed, and the
    // time for that begins now.
    void ForgetMarkers();

    // The answers that have come: LockReplies() takes them, false when there are none; ReplyQueue() is what was taken,
    // for the caller to read or to move out; ClearRepliesAndUnlock() is done with it. New answers go on coming
    // meanwhile.
    bool LockReplies();
    std::vector<TReply>& ReplyQueue() noexcept;
    void ClearRepliesAndUnlock() noexcept;

    // Control requests to the device. Memory is addressed by `value` (low word) and `index` (high word). What came is
    // empty, and a write false, while not connected; a request that fails drops the link.
    QCoro::Task<QByteArray> VendorRead(uint8_t request, uint16_t value, uint16_t index, int length);
    // `key` is a request that goes directly before this one, whatever else is asked of the device at that moment.
    struct TKey {
        uint8_t Request;
        uint16_t Value;
        uint16_t Index;
    };
    QCoro::Task<bool> VendorWrite(uint8_t request, uint16_t value, uint16_t index, QByteArray data,
                                  std::optional<TKey> key = {});

    // Of the connected device; while not connected, those of the configured model before its firmware runs.
    TUsbIds DeviceUsbIds() const;

private:
    class TState;
    std::shared_ptr<TState> FState;
};
