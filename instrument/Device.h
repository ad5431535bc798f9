#pragma once

#include <QString>
#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "foundation/Event.h"

class TFastIni;

// The command frames, planners and answers come in three kinds. What a model has and can do stands in TModelFacts, how
// its kind is driven in one TFamilyDriver for each: nobody else asks for the kind.
enum class TModelKind : int { None, ZM4800, F6207, QJ };

// An S-parameter: where the wave is received and where it comes from. Ports count from 0.
struct TPortPair {
    int Receiver;
    int Source;

    bool operator==(const TPortPair&) const = default;
};

// What a model has and can do, as far as the program has to know.
struct TModelFacts {
    TModelKind Kind = TModelKind::None;

    // ---- Measurement
    int Ports = 2;
    int Sources = 1;                           // so many ports, from the first on, can drive the stimulus
    std::span<const TPortPair> MeasuredPairs;  // in the order in which they are offered
    int MaxPoints = 200001;                    // of a channel
    std::span<const int> ChannelIFBW;          // Hz, ascending; 0 is known to some
    std::span<const int> SegmentIFBW;
    bool SlowFiltersAtLowFrequencies = false;  // a filter is at most a third as wide as the frequency
    double PointOverhead = 0;                  // ms, what a point takes besides its measurement and its delay
    double Z0 = 50;                            // ohm
    bool FixtureSimulation = true;             // impedance conversion and fixture networks
    bool VectorVoltmeter = true;

    // ---- Trigger, reference, output
    bool TriggerInput = false;
    bool EncoderInput = false;
    bool TriggerOutput = false;
    bool LimitOutput = false;          // the trigger output can tell the outcome of the limit tests
    bool ExternalReference = true;     // can be chosen
    bool ReferenceCorrection = false;  // the deviation of the reference can be entered
    bool RfOutputCommand = true;       // a command switches the source off, not the frames of the points
    bool WatchesPorts = false;         // reports an overload port by port, and may switch the source off
    bool Standby = false;
    bool TwoIfFilters = false;  // those of the two intermediate frequencies differ

    // ---- Link
    int AnswerSize = 64;  // bytes of a frame
    int ReadPipe = 1;     // number at a USB server; the other one of 0 and 1 is for writing

    // The serial number lies in the instrument's memory: behind the marker of a header, or, when there is no header, as
    // eight digits.
    uint32_t SerialAddress = 0x7EFC8;
    int HeaderSize = 0;
    // Where the factory data end that begin with this header, and anything else may follow; 0: they have another form.
    uint32_t FactoryDataEnd = 0;
    bool StoredShifts = false;    // the instrument knows how far its synthesizers are moved
    bool LockedMemory = false;    // each transfer into it needs MemoryKey first
    bool StoredIdentity = false;  // the USB identity lies there, too, where the service may have changed it
};

// How a model presents itself on USB before its signal processor runs (boot) and after (running), and the names of the
// firmware images that it may need: the usual one, the one for instruments with the second vendor id, and the one for
// instruments whose product id has bit 15 set. Models that share a product id differ in the release only.
struct TKnownDevice {
    uint16_t BootVendorId;
    uint16_t BootProductId;
    uint16_t BootRelease;
    uint16_t RunningVendorId;
    uint16_t RunningProductId;
    uint16_t RunningRelease;
    QString DefaultFirmwareName;
    QString AlternateVendorFirmwareName;
    QString MarkedProductFirmwareName;
    int Family;
    TModelFacts Facts;
};

// By model index.
extern const std::array<TKnownDevice, 12> KnownDevices;

// Settings of the build: the maker's two USB vendor ids, the word that opens a locked memory, and the name in the
// identification.
extern const uint16_t MakerVendorId;
extern const uint16_t AlternateVendorId;
extern const uint32_t MemoryKey;
extern const QString MakerName;

// None for an index outside the table.
TModelKind KindOfModel(int modelIndex) noexcept;

// Whether two serial numbers may be those of one instrument. 0 is not known.
constexpr bool MayBeSame(uint32_t serial, uint32_t other) noexcept {
    return serial == 0 || other == 0 || serial == other;
}

// Which analyzer the program is set up for, how it is reached, and what it is called. Main thread only.
class TDevice {
public:
    TDevice() = default;
    // A given model, without any file.
    explicit TDevice(int modelIndex);

    // Once, before anything else. What is missing there has its default; the serial number of the command line wins.
    void LoadSettings(const TFastIni& settings);
    void SaveSettings(TFastIni& settings) const;

    // The row of KnownDevices: 0 to 11.
    int ModelIndex() const noexcept { return FModelIndex; }
    const TModelFacts& Facts() const noexcept { return KnownDevices[static_cast<size_t>(FModelIndex)].Facts; }
    TModelKind Kind() const noexcept { return Facts().Kind; }
    int ModelFamily() const noexcept { return KnownDevices[static_cast<size_t>(FModelIndex)].Family; }
    // The model index changed in this run. The points per channel stay those of the start: the program restarts.
    bool ModelChanged() const noexcept { return FModelChanged; }
    int MinPoints() const noexcept { return 2; }
    int MaxPoints() const noexcept { return FMaxPoints; }
    void SetModelIndex(int index);
    // Takes the first model of a family and accepts no other family from then on.
    void SetModelFromFamily(int family);

    // The emulated analyzer takes the place of the hardware, from the next start of the program on.
    bool DemoMode() const noexcept { return FDemoMode; }
    void SetDemoMode(bool on) { Change(FDemoMode, on); }
    // Demo mode is off at each start.
    bool DemoLocked() const noexcept { return FDemoLocked; }
    void SetDemoLocked(bool on) { Change(FDemoLocked, on); }

    // Any known model is accepted, not only the family of ModelIndex.
    bool AutoDetect() const noexcept { return FAutoDetect; }
    void SetAutoDetect(bool on);
    // Whether discovery may take an instrument of this row of KnownDevices.
    bool AcceptsRow(int row) const noexcept;
    // The wanted instrument; 0 takes any.
    uint32_t AnalyzerSerial() const noexcept { return FAnalyzerSerial; }
    void SetAnalyzerSerial(uint32_t serial);

    // The tunnel to a USB server takes the place of local USB.
    bool RemoteUSBEnable() const noexcept { return FRemoteUSBEnable; }
    void SetRemoteUSBEnable(bool on) noexcept { FRemoteUSBEnable = on; }
    const QString& RemoteUSBServerAddress() const noexcept { return FRemoteUSBServerAddress; }
    void SetRemoteUSBServerAddress(QString address) { FRemoteUSBServerAddress = std::move(address); }
    uint16_t RemoteUSBServerPort() const noexcept { return FRemoteUSBServerPort; }
    void SetRemoteUSBServerPort(uint16_t port) noexcept { FRemoteUSBServerPort = port; }

    // The USB identity of the connected instrument, as read or to be written by the service. One flag clears the other.
    bool UseAlternateVendorId() const noexcept { return FUseAlternateVendorId; }
    void SetAlternateVendorId(bool on) noexcept;
    bool ProductIdBit15() const noexcept { return FProductIdBit15; }
    void SetProductIdBit15(bool on) noexcept;

    // Empty for models without a name.
    QString ModelName() const;
    QString AnalyzerTitle() const;
    QString ModelCaption() const;
    QString HardwareRevision() const;
    // Of the program: three numbers.
    QString SoftwareVersion() const;
    QString AnalyzerSerialText() const;
    // Of the connected instrument; zeros without one.
    QString SerialNumber() const;
    // Maker, model, serial number, versions: what remote clients get.
    QString IdentificationText() const;

    // The state is kept from one run to the next.
    bool AutoSave() const noexcept { return FAutoSave; }
    void SetAutoSave(bool on) { Change(FAutoSave, on); }
    // The serial number of the connected instrument, 0 when it is not known; empty while not connected. The
    // sweep engine sets it.
    std::optional<uint32_t> ConnectedSerial;
    uint32_t LastSerial = 0;  // of the last instrument that was ready before its link was lost
    // Whose corrections hold now: those of the connected instrument, or of the last one. 0 when it is not known. The
    // emulated analyzer goes by a number that no instrument has.
    uint32_t CorrectedSerial() const noexcept;

    TEvent<> OnChange;  // the model, the wanted analyzer, demo mode, or whether the state is kept
    // Another instrument is wanted than the present one, if there is one: the search for it begins anew.
    TEvent<> OnConnectWanted;

private:
    template <class T>
    void Change(T& field, T value) {
        if (field == value) return;
        field = value;
        OnChange();
    }

    int FModelIndex = 0;
    bool FModelChanged = false;
    int FMaxPoints = 16001;
    bool FDemoMode = false;
    bool FDemoLocked = false;
    bool FAutoSave = false;
    bool FAutoDetect = true;
    uint32_t FAnalyzerSerial = 0;
    bool FRemoteUSBEnable = false;
    QString FRemoteUSBServerAddress = QStringLiteral("127.0.0.1");
    uint16_t FRemoteUSBServerPort = 3315;
    bool FUseAlternateVendorId = false;
    bool FProductIdBit15 = false;
};
