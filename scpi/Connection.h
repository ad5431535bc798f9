#pragma once

#include <QByteArray>
#include <QSocketNotifier>
#include <deque>
#include <memory>
#include <span>

#include "foundation/Slot.h"

// The TCP connection to a client. Unlike Qt's socket it reads only what it is asked for, so that a client that sends
// too much waits itself; and a client that has ended its own sending still gets all its answers, as a shell script
// wants it that pipes its commands in.
class TConnection {
public:
    // Takes the open socket over.
    explicit TConnection(int socket);
    ~TConnection();
    TConnection(const TConnection&) = delete;
    TConnection& operator=(const TConnection&) = delete;

    // The number of bytes that came; 0 when there are none at the moment, or AtEnd().
    size_t Read(std::span<char> to);
    // Confirms at once what has been read. The system waits up to 40 ms for an answer to confirm it with, and so do
    // many clients that have sent a setting before their next line.
    void Confirm();
    // No more bytes will come.
    bool AtEnd() const noexcept { return FAtEnd; }
    // Whether OnReadable tells of new bytes.
    void SetListening(bool on) { FReadable->setEnabled(on && !FAtEnd); }

    // What the client does not take at once is kept and sent later.
    void Send(QByteArray bytes);
    qsizetype Unsent() const noexcept { return FUnsent; }

    // Ends both directions. The socket itself stays until the connection dies.
    void Shut();

    // The client has ended the connection, or its sending, perhaps behind bytes that are still to be read. The system
    // cannot tell the two apart for a minute, so a client that waits for a sweep must leave its side open.
    bool PeerHasLeft() const;

    // Their handlers may destroy the connection.
    TSlot<> OnReadable;
    TSlot<> OnWritten;

private:
    // It may be deleted by its own signal.
    struct TDeleteLater {
        void operator()(QSocketNotifier* notifier) const;
    };
    using TNotifier = std::unique_ptr<QSocketNotifier, TDeleteLater>;

    qsizetype SendNow(QByteArrayView bytes);
    void SendMore();

    const int FSocket;
    TNotifier FReadable;
    TNotifier FWritable;
    bool FAtEnd = false;
    bool FBroken = false;  // nobody takes what is sent
    std::deque<QByteArray> FQueue;
    qsizetype FSentOfFirst = 0;
    qsizetype FUnsent = 0;
};
