#pragma once

#include <QByteArray>

#include "foundation/Descriptor.h"

// What one running program at a time may use: held while the object lives, free again when it or the whole process
// ends, however that happens. Child processes do not inherit it unless they are given its descriptor.
class TInstanceLock {
public:
    TInstanceLock() noexcept = default;
    // Takes the lock when it is free; look at the object to see whether it did.
    explicit TInstanceLock(const QByteArray& name);
    // A lock that this process has inherited.
    explicit TInstanceLock(TDescriptor file) noexcept : FFile(std::move(file)) {}

    explicit operator bool() const noexcept { return static_cast<bool>(FFile); }
    int Descriptor() const noexcept { return FFile.Value(); }
    void Release() noexcept { FFile.Close(); }

    // Blocks until nobody holds the lock.
    static void WaitUntilFree(const QByteArray& name);

private:
    TDescriptor FFile;
};

// An analyzer or calibration module, by whatever names it among all that are attached.
TInstanceLock LockDevice(const QByteArray& identifier);
