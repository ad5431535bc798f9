#pragma once

#include <benchmark/benchmark.h>

#include <QCoreApplication>
#include <thread>

#include "commands/StatusTree.h"
#include "foundation/Settings.h"
#include "instrument/Instrument.h"
#include "procedures/Procedures.h"
#include "program/Program.h"
#include "sweep/ScannerModule.h"
#include "traces/Channels.h"

constexpr int MostPoints = 200'001;

// The program without a window and without an analyzer, with the longest trace that there is.
struct TLocalProgram {
    TLocalProgram() { Channels.ActiveRange().SetPoints(MostPoints); }

    TInstrument Instrument{3};
    TCalKitsModule Kits{Instrument};
    TScannerModule Module{Kits};
    TChannels Channels{Module};
    TSettings Settings;
    TProcedures Procedures{Channels};
    TProgram Program{Settings, Procedures};
};

struct TRemoteProgram : TLocalProgram {
    TStatusTree Status{Channels};
};

// The benchmarks are clients on a thread of their own, which this one serves meanwhile.
inline int ServeBenchmarks() {
    std::thread clients([] {
        benchmark::RunSpecifiedBenchmarks();
        QMetaObject::invokeMethod(qApp, &QCoreApplication::quit, Qt::QueuedConnection);
    });
    const int result = QCoreApplication::exec();
    clients.join();
    return result;
}
