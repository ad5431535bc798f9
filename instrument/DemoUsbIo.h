#pragma once

#include <condition_variable>
#include <mutex>
#include <vector>

#include "instrument/DemoAnalyzer.h"
#include "instrument/UsbIo.h"

// An emulated analyzer in place of a USB device. Each frame that it takes is answered once, in the time that the
// hardware would need.
class TDemoUSBIO : public TAbstractUSBIO {
public:
    explicit TDemoUSBIO(int modelIndex) : FModelIndex(modelIndex), FAnalyzer(modelIndex) {}

    bool Open(const QByteArray& name) override;
    void Close() override { Stop(); }
    std::optional<TUsbIds> GetDeviceIDs() override;
    // Accepted, but nothing comes back: the emulated analyzer has no memory to read.
    int VendorRequest(uint8_t request, uint16_t value, uint16_t index, bool in, std::span<uint8_t> data) override;
    bool StartWriteStream(int) override { return IsOpen(); }
    bool StartReadStream(int) override { return IsOpen(); }
    // The frames behind the one that is under way when the block is aborted never reach the analyzer.
    bool WriteBlock(std::span<const uint8_t> data) override;
    int ReadBlock(std::span<uint8_t> buffer) override;
    void AbortPipe(TPipe pipe) override;
    void Stop() override;

private:
    bool IsOpen();

    const int FModelIndex;
    std::mutex FWriting;  // held during a whole block, taken before FMutex
    TDemoAnalyzer FAnalyzer;

    std::mutex FMutex;
    std::condition_variable FWriterWakes;
    std::condition_variable FReaderWakes;
    std::vector<uint8_t> FAnswers;  // not read yet
    bool FStopped = true;
    int FWriteAborts = 0;
    int FReadAborts = 0;
};
