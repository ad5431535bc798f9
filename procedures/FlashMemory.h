#pragma once

#include <QByteArray>
#include <QCoroTask>
#include <QString>
#include <cstdint>

#include "calibration/Calibr.h"
#include "foundation/Event.h"

struct TModelFacts;
struct TProcedures;
struct TScannerModule;

enum class TFlashTask : int { None, Load, Write, Check, Backup, Restore };

// The memory in which an analyzer of the ZM4800 or the QJ family keeps its factory data, and the copy of them that the
// program works with. With others nothing happens here.
//
// Whatever is written is read back. While the factory data in the instrument are incomplete, a file in the data folder
// holds what they have to become. If the link is lost then, the error names the file, and Restore() puts the instrument
// right with it, also after a new start of the program.
//
// Procedures return at once, with false, while no analyzer is ready or another procedure is under way. When something
// fails they throw TAbortError or TFileError, whose texts are for people.
class TFlashMemory {
public:
    explicit TFlashMemory(TProcedures& procedures);

    // The error terms of the factory, and the standards for new ones. What corrects the sweeps is
    // TFactoryData::ErrorTerms, which follows.
    TCalibr FactoryCalibr;

    // What is going on, and how much of it is done, in percent.
    TFlashTask Task() const noexcept { return FTask; }
    int Progress() const noexcept { return FProgress; }
    TEvent<> OnProgress;
    TEvent<> OnFactoryDataChange;

    // Step of the start-up: reads the factory data. What is missing or damaged stays empty, and the instrument measures
    // without it.
    QCoro::Task<> ReadFactoryData();

    QCoro::Task<bool> Load();  // reads them again
    QCoro::Task<bool> Save();  // writes the program's copy over them

    // Whether the memory keeps what is written into it. Its content is the same afterwards.
    QCoro::Task<bool> Check();
    QCoro::Task<bool> Clear();
    QCoro::Task<bool> Backup(QString path);
    // From a backup; connects anew, to begin with what it holds.
    QCoro::Task<bool> Restore(QString path);

    // The factors for the alternative intermediate frequency of the QJ family are found out by the program. The
    // instrument keeps them once all are known: false when it holds none, or has no place for them.
    QCoro::Task<bool> ReadIfFactors();
    QCoro::Task<bool> SaveIfFactors();

private:
    class TRunning;

    const TModelFacts& Facts() const noexcept;
    uint32_t AreaSize() const noexcept;
    bool HasFactoryData() const noexcept;

    QCoro::Task<QByteArray> ReadBytes(int connection, uint32_t address, uint32_t size);
    QCoro::Task<bool> WriteChunk(int connection, uint32_t address, QByteArray data);
    QCoro::Task<> WriteArea(QByteArray data, QString rescue);
    QCoro::Task<uint32_t> IfFactorsAddress(int connection);
    bool KnowsIfFactors() const noexcept;
    QString RescueFile() const;

    TProcedures& FProcedures;
    TScannerModule& FModule;
    TListener FOnTerms;
    TFlashTask FTask = TFlashTask::None;
    int FProgress = 0;
    QByteArray FStoredTerms;  // as the instrument holds them
};
