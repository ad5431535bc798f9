#pragma once

#include <QCoroTask>
#include <QString>
#include <cmath>
#include <span>
#include <vector>

class TStatusTree;
struct TProgram;

// Who waits for a command to end. Nobody waits for ever: whoever has left or given up says so.
class TCaller {
public:
    virtual ~TCaller() = default;
    virtual bool HasLeft() const = 0;
};

// What clients read where there is no number, such as the reading of a point that was not measured yet.
inline double RemoteNumber(double value) noexcept {
    return std::isnan(value) ? 9.91e37 : value;
}

// A command of a remote client on its way to the function that carries it out: the numbers that name its object, its
// values and its answer. Each remote door has its own kind of it, which converts them.
//
// Who cannot do what was asked for throws TAbortError, and so does a value that is missing or of another kind.
class TRemoteCall : public TCaller {
public:
    TRemoteCall(TProgram& program, TStatusTree& status) noexcept : Program(program), Status(status) {}
    TRemoteCall(const TRemoteCall&) = delete;
    TRemoteCall& operator=(const TRemoteCall&) = delete;

    TProgram& Program;
    TStatusTree& Status;
    // The channel that the last command of this client with a channel in its name was for.
    int ChannelIndex = 0;

    // The numbers in the name of the command, counted as clients do: from 1.
    virtual int Suffix(int i = 0) const = 0;

    virtual bool ParamBool(int i = 0) const = 0;
    virtual int ParamInteger(int i = 0) const = 0;
    virtual uint32_t ParamUnsigned(int i = 0) const = 0;
    virtual double ParamLevel(int i = 0) const = 0;  // of power in dBm, whatever its unit
    virtual int ParamWordIndex(int i = 0) const = 0;
    virtual QString ParamText(int i = 0) const = 0;  // a text, or the short form of a word
    virtual const std::vector<double>& ParamNumberList(int i = 0) const = 0;

    // One answer for each query.
    virtual void WriteBoolAnswer(bool value) = 0;
    virtual void WriteIntegerAnswer(int value) = 0;
    virtual void WriteRealAnswer(double value) = 0;
    virtual void WriteAnswerText(QStringView text) = 0;
    virtual void WriteIntegersAnswer(std::span<const int> values) = 0;
    // As text also for clients that want their data binary, unless that is allowed.
    virtual void WriteArrayAnswer(std::span<const double> values, bool binaryAllowed = true) = 0;

    // The command lasts as long as this task, which may use the call.
    virtual void Await(QCoro::Task<> task) = 0;
};
