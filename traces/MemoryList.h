#pragma once

#include <QString>

#include "foundation/FObject.h"

class TFastIni;
class TFixtParam;
class TMeasurement;
class TMemoryTrace;
struct TPortPair;

constexpr int MaxMemoryCount = 8;

// The memories of a trace, none to eight, and the active one.
class TMemoryList : public TFContainer {
public:
    explicit TMemoryList(TMeasurement& trace);
    ~TMemoryList() override;

    TMemoryTrace* GetItem(int i) const noexcept;
    TMemoryTrace* GetActive() const noexcept;
    int ActiveIndex() const noexcept { return FActiveIndex; }
    void SetActiveIndex(int i);

    // False when there are eight already. The new memory is the active one.
    bool MemorizeData();
    bool AddMemoryFromTouchstone(const TFixtParam& network);
    // What the trace would show of this device between two ports: with the extension of the ports and all else that the
    // channel does to its readings.
    bool AddMemoryOfDevice(const TFixtParam& device, TPortPair measured);
    void DeleteActive();
    void DeleteAll();

    void SaveToIni(TFastIni& ini, const QString& section) const;
    void LoadFromIni(const TFastIni& ini, const QString& section);

private:
    template <class F>
    bool AddMemory(F load);
    void Changed();

    TMeasurement& FTrace;
    int FActiveIndex = 0;
};
