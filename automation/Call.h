#pragma once

#include <QStringList>
#include <QVariant>
#include <limits>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "automation/Values.h"
#include "commands/RemoteCall.h"
#include "foundation/RemoteErrors.h"

class TBusEvents;
struct TBusCaller;

// A call of a client on the session bus on its way to the member that it means.
class TAutomationCall : public TRemoteCall {
public:
    // What all calls share.
    struct TServices {
        TProgram& Program;
        TStatusTree& Status;
        const TBusEvents& Events;
    };

    // `numbers` are those of the object's path, `types` those of the answers.
    TAutomationCall(const TServices& services, std::shared_ptr<const TBusCaller> caller, std::vector<int> numbers,
                    std::vector<TBusValue> arguments, QStringList types);

    const TBusEvents& Events;
    const std::shared_ptr<const TBusCaller> Caller;
    QVariantList Answers;
    std::optional<QCoro::Task<>> Lasting;  // what the member has begun

    bool HasLeft() const override;
    int Suffix(int i = 0) const override { return FNumbers.at(static_cast<size_t>(i)); }

    // A value of another kind throws TAbortError 220.
    bool ParamBool(int i = 0) const override { return Param<bool>(i); }
    int ParamInteger(int i = 0) const override { return Param<int>(i); }
    uint32_t ParamUnsigned(int i = 0) const override;
    double ParamLevel(int i = 0) const override { return Param<double>(i); }
    int ParamWordIndex(int i = 0) const override { return Param<int>(i); }
    QString ParamText(int i = 0) const override { return Param<QString>(i); }
    const std::vector<double>& ParamNumberList(int i = 0) const override { return Param<std::vector<double>>(i); }

    void WriteBoolAnswer(bool value) override { WriteNumber(value); }
    void WriteIntegerAnswer(int value) override { WriteNumber(value); }
    void WriteRealAnswer(double value) override { WriteNumber(value); }
    void WriteAnswerText(QStringView text) override { Answers.push_back(text.toString()); }
    void WriteIntegersAnswer(std::span<const int> values) override;
    void WriteArrayAnswer(std::span<const double> values, bool binaryAllowed = true) override;

    void Await(QCoro::Task<> task) override { Lasting = std::move(task); }

    // Commands have numbers in their names, and ports one by one, where members have arguments. The first argument
    // becomes the last number of the name, and is kept between two limits; or an array of two numbers becomes two
    // arguments, and throws TAbortError 220 when it is no such thing.
    void MoveNumberToName(int least = std::numeric_limits<int>::min(), int most = std::numeric_limits<int>::max());
    void PartPorts();
    // A whole word in any letter case, which the first argument is, becomes its number. False for another one.
    bool NumberWord(std::span<const QStringView> words);

private:
    template <class T>
    const T& Param(int i) const {
        const T* const value = std::get_if<T>(&FArguments.at(static_cast<size_t>(i)));
        if (!value) throw TAbortError(RemoteErrors::Parameter);
        return *value;
    }
    void WriteNumber(double number);

    std::vector<int> FNumbers;
    std::vector<TBusValue> FArguments;
    QStringList FTypes;
};

// Handlers of commands/ for members whose arguments stand elsewhere in commands.
template <void (*Handler)(TRemoteCall&)>
void NumberFirst(TRemoteCall& call) {
    static_cast<TAutomationCall&>(call).MoveNumberToName();
    Handler(call);
}
template <void (*Handler)(TRemoteCall&)>
void PortsInOne(TRemoteCall& call) {
    static_cast<TAutomationCall&>(call).PartPorts();
    Handler(call);
}
