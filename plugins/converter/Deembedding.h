#pragma once

#include <QCoroTask>

#include "plugins/converter/Host.h"
#include "plugins/converter/ReferenceModel.h"

struct TVariant;

// Takes the reference out of what the analyzer measures, and puts it back: always in the active channel. Failures are
// thrown: TBusError, and TFileError when the network cannot be written; the analyzer is as before then.

struct TDeembedding {
    // Not every analyzer uses the network that it has been given, nor always.
    enum class TUse { Used, FourPorts, FrequencyOffset };

    int Channel = 0;
    std::vector<TTableData> Response;  // of the reference
    TUse Use = TUse::Used;
};
// `path` gets the network of the reference.
QCoro::Task<TDeembedding> ApplyDeembedding(const TVariant& variant, const THost& host, TBusClient program, int port,
                                           TReferenceModel model, QString path);

// Returns the channel.
QCoro::Task<int> CancelDeembedding(const THost& host, TBusClient program, int port);
