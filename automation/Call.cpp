#include "automation/Call.h"

#include <algorithm>

#include "automation/Caller.h"
#include "foundation/TextConversions.h"
#include "foundation/Waits.h"

TAutomationCall::TAutomationCall(const TServices& services, std::shared_ptr<const TBusCaller> caller,
                                 std::vector<int> numbers, std::vector<TBusValue> arguments, QStringList types)
    : TRemoteCall(services.Program, services.Status),
      Events(services.Events),
      Caller(std::move(caller)),
      FNumbers(std::move(numbers)),
      FArguments(std::move(arguments)),
      FTypes(std::move(types)) {}

bool TAutomationCall::HasLeft() const {
    return Caller->HasLeft || ProgramFinalizing;
}

void TAutomationCall::MoveNumberToName(int least, int most) {
    FNumbers.push_back(std::clamp(ParamInteger(), least, most));
    FArguments.erase(FArguments.begin());
}

void TAutomationCall::PartPorts() {
    const std::vector<double> ports = ParamNumberList();
    if (ports.size() != 2) throw TAbortError(RemoteErrors::Parameter);
    FArguments = {ToInt(ports[0]), ToInt(ports[1])};
}

bool TAutomationCall::NumberWord(std::span<const QStringView> words) {
    const QString text = ParamText();
    const auto isWord = [&text](QStringView word) { return word.compare(text, Qt::CaseInsensitive) == 0; };
    const auto word = std::ranges::find_if(words, isWord);
    if (word == words.end()) return false;
    FArguments.front() = static_cast<int>(word - words.begin());
    return true;
}

uint32_t TAutomationCall::ParamUnsigned(int i) const {
    return static_cast<uint32_t>(std::max(ParamInteger(i), 0));
}

void TAutomationCall::WriteNumber(double number) {
    const QString type = FTypes.value(Answers.size());
    if (type == u"b")
        Answers.push_back(number != 0);
    else if (type == u"i")
        Answers.push_back(ToInt(number));
    else
        Answers.push_back(RemoteNumber(number));
}

void TAutomationCall::WriteIntegersAnswer(std::span<const int> values) {
    Answers.push_back(QVariant::fromValue(QList<double>(values.begin(), values.end())));
}

void TAutomationCall::WriteArrayAnswer(std::span<const double> values, bool /*binaryAllowed*/) {
    QList<double> numbers(std::ssize(values));
    std::ranges::transform(values, numbers.begin(), RemoteNumber);
    Answers.push_back(QVariant::fromValue(numbers));
}
