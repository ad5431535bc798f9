#pragma once

#include <QString>
#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "foundation/ComplexMaths.h"
#include "procedures/ECalBase.h"
#include "procedures/KeptMemory.h"

// What the memory of a calibration module says of its standards. Whatever reads is for worker threads.

// How, when and over which frequencies a characterization was made.
struct TInfoRecord {
    struct TGrid {
        int Points;
        double Start, Stop;  // Hz
    };

    QString Date, Time, Location, Operator, Analyzer;
    double Temperature = 0;                        // of the module, degrees Celsius; 0: not known
    std::array<int, 4> Connector{-1, -1, -1, -1};  // of each port, for ConnectorName
    std::array<QString, 4> Adapter;
    std::vector<TGrid> Grids;  // one behind the other; none: nothing is characterized

    double StartFrequency = 0, StopFrequency = 0;  // Hz: what the module may be used for

    int64_t PointCount() const noexcept;
    std::vector<double> Frequencies() const;  // Hz
};

// None when the characterization is missing or damaged.
std::optional<TInfoRecord> ReadInfoRecord(TECalBase& module, int characterization);

// "Type-N50 -M-" and so on; empty for a port without connector. Throws TAbortError for one that is not known.
QString ConnectorName(int connector);

// What the modules' standards lose and turn with each degree that they are warmer than when they were characterized.
bool HasThermalData(TECalBase& module);

// The data sets of a characterization, corrected to the temperature that the module has when this object is made.
// Without thermal data, and when one of the temperatures is not known, they are taken as they are.
class TCharacterization {
public:
    // Both throw TAbortError when the memory is damaged or the module gone.
    TCharacterization(std::shared_ptr<TECalBase> module, int number, bool compensate);
    TComplexVector ReadDataSet(int set) const;

    const TInfoRecord& Info() const noexcept { return FInfo; }
    const std::vector<double>& Frequencies() const noexcept { return FFrequencies; }  // Hz

private:
    struct TThermalGrid {
        double Start, Stop;  // Hz
        int Points;
    };
    void ReadThermalGrid();
    std::vector<double> ReadThermalTable(uint32_t address) const;
    void Compensate(int set, TComplexVector& values) const;

    const std::shared_ptr<TECalBase> FModule;
    const TModuleArea FArea;
    TInfoRecord FInfo;
    std::vector<double> FFrequencies;
    double FWarmer = 0;
    std::optional<TThermalGrid> FThermalGrid;
};

// A characterization of the user, to be erased or put back.
class TModuleMemory final : public TKeptMemory {
public:
    // Where it lies depends on the model, which the module must have told. Throws TAbortError for one that has none.
    TModuleMemory(TProcedures& procedures, std::shared_ptr<TECalBase> module, int characterization);

protected:
    QCoro::Task<QByteArray> ReadPiece(uint32_t address, int size) override;
    QCoro::Task<bool> WritePiece(uint32_t address, QByteArray piece) override;
    std::optional<QString> LabelOf(const QByteArray& content) const override;

private:
    const std::shared_ptr<TECalBase> FModule;
};

// The text of whatever goes wrong there.
QString ModuleReadingError();
