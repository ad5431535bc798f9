#pragma once

#include <QString>

#include "foundation/FObject.h"

class TFastIni;
class TFixtParam;
class TMeasurement;
class TMemoryTrace;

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
    void DeleteActive();
    void DeleteAll();

    void SaveToIni(TFastIni& ini, const QString& section) const;
    void LoadFromIni(const TFastIni& ini, const QString& section);

private:
    bool AddMemory(const TFixtParam* network);
    void Changed();

    TMeasurement& FTrace;
    int FActiveIndex = 0;
};
