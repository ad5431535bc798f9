#pragma once

#include <QByteArray>
#include <QString>
#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <span>

#include "instrument/Discovery.h"
#include "procedures/ECalModels.h"

// Which module it is, as its memory says.
struct TModuleIdentity {
    QString SerialNumber = QStringLiteral("00000000");
    const TModuleModel* Model = &ModuleModel(0);
    bool operator==(const TModuleIdentity&) const = default;
};

// The link to an electronic calibration module that is open. No other program can use the module meanwhile.
//
// Its calls block: they are for worker threads, which may share it. Failures are results.
class TECalBase {
public:
    // The first module that is attached and free, switched to `state` if it has that one; null without one.
    static std::shared_ptr<TECalBase> Connect(const TUsbRoute& route, int state);
    ~TECalBase();
    TECalBase(const TECalBase&) = delete;
    TECalBase& operator=(const TECalBase&) = delete;

    // What the module has said of itself last. The first model, without a number, as long as it has said nothing.
    TModuleIdentity Identity() const;
    QString SerialNumber() const { return Identity().SerialNumber; }
    const TModuleModel& Model() const { return *Identity().Model; }
    // Asks it, for whoever must be sure. False when it does not answer.
    bool ReadIdentity();

    std::optional<double> ReadTemperature();  // degrees Celsius

    // The state that the switches were told last; they need time to settle.
    int SwitchState() const noexcept { return FSwitchState; }
    bool SetSwitchState(int state);

    // The memory. Read gives all that was asked for or nothing; ReadChecked does so only when the checksum behind the
    // block is right. Write is for TKeptMemory only, which keeps what is lost here.
    QByteArray Read(uint32_t address, int length);
    QByteArray ReadChecked(uint32_t address, int length);
    bool Write(uint32_t address, QByteArray data);

private:
    explicit TECalBase(TDevInfo device) : FDevice(std::move(device)) {}
    bool SendStartRequest();
    int Request(uint8_t request, uint32_t words, bool in, std::span<uint8_t> data);
    bool WaitWhileBusy();

    TDevInfo FDevice;
    mutable std::mutex FIdentifying;
    TModuleIdentity FIdentity;
    std::mutex FSwitching;  // the module and FSwitchState always agree
    std::atomic<int> FSwitchState = 0;
};
