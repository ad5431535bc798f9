#include <algorithm>
#include <cmath>
#include <cstdint>

#include "controls/VxlSpeedButton.h"
#include "foundation/NumericHelpers.h"
#include "foundation/Translate.h"
#include "foundation/Waits.h"
#include "sweep/ScannerModule.h"
#include "ui/MainModule.h"
#include "ui/keys/KeyTools.h"

using namespace Qt::StringLiterals;

namespace {

QCoro::Task<> ShowCounter(TEncoder& encoder, TKeyTables& keys) {
    const int pulses = co_await encoder.ReadEncoderCounter();
    TKeyWriter(keys).Text(u"btGetCounter"_s, QString::number(pulses));
}

QCoro::Task<> ResetCounter(TEncoder& encoder, TKeyTables& keys) {
    co_await encoder.ResetEncoder();
    co_await ShowCounter(encoder, keys);
}

int16_t Pulses(double x) {
    return static_cast<int16_t>(std::clamp<double>(std::floor(x), INT16_MIN, INT16_MAX));
}

}  // namespace

void AddTriggerKeys(TMainModule& main) {
    TKeyTables& keys = main.MainFrm.Keys;
    TScanner& scanner = main.ScannerModule.Scanner;

    keys.HandleClick(u"btTriggerModeClick"_s, [&scanner](TVxlSpeedButton* key) {
        scanner.SetTriggerMode(static_cast<TTriggerMode>(key->Tag()));
    });
    HandleChoice(keys, u"btTriggerSourceClick"_s,
                 [&scanner](int tag) { scanner.TriggerInput.SetTriggerSource(static_cast<TTriggerSource>(tag)); });

    HandleChoice(keys, u"btExtTrigEventClick"_s, [&scanner](int tag) { scanner.TriggerInput.SetPointTrigger(tag); });
    HandleChoice(keys, u"btExtTrigInpPosClick"_s,
                 [&scanner](int tag) { scanner.TriggerInput.SetExtTriggerPosition(tag); });
    keys.HandleClick(u"btExtTrigPolarClick"_s, [&scanner](auto*) {
        scanner.TriggerInput.SetExtTriggerSlope(scanner.TriggerInput.TriggerPolarity() == 1 ? 0 : 1);
    });
    HandleValue(
        keys, u"btExtTrigInputDelay"_s, [&scanner] { return scanner.TriggerInput.TriggerDelay(); },
        [&scanner](double x) { scanner.TriggerInput.SetExtTriggerDelay(x); },
        [](double& x, int rate) { x = StepValue(x, rate, 1e-7); });

    keys.HandleClick(u"btTriggerOutputONClick"_s, [&scanner](auto*) {
        scanner.TriggerOutput.SetTriggerOutEnabled(!scanner.TriggerOutput.TriggerOutEnable());
    });
    keys.HandleClick(u"btTrigOutPolarityClick"_s, [&scanner](auto*) {
        scanner.TriggerOutput.SetTriggerOutPolarity(scanner.TriggerOutput.TriggerOutPolarity() == 1 ? 0 : 1);
    });
    HandleChoice(keys, u"btTriggerFunctionClick"_s, [&scanner](int tag) {
        scanner.TriggerOutput.SetTriggerOutFunction(static_cast<TTriggerOutFunction>(tag));
    });
    keys.HandleClick(u"btTrigOutImmediateClick"_s, [&scanner](auto*) {
        scanner.TriggerOutput.SendTriggerOutputPulse(scanner.TriggerOutput.TriggerOutPort() == 0,
                                                     scanner.TriggerOutput.TriggerOutPort() == 1);
    });
    keys.HandleClick(u"btTrigOutPortClick"_s, [&scanner](auto*) {
        scanner.TriggerOutput.SetTriggerOutPort(scanner.TriggerOutput.TriggerOutPort() == 0 ? 1 : 0);
    });
    HandleValue(
        keys, u"btTriggerPulseWidth"_s, [&scanner] { return scanner.TriggerOutput.GetTriggerOutPulseWidth(); },
        [&scanner](double x) { scanner.TriggerOutput.SetTriggerOutPulseWidth(x); },
        [](double& x, int rate) { x = StepValue(x, rate, 5e-6); });

    TEncoder& encoder = scanner.Encoder;
    keys.HandleClick(u"btResetEncoderClick"_s, [&](auto*) { StartTask(ResetCounter(encoder, keys)); });
    keys.HandleClick(u"btGetCounterClick"_s, [&](auto*) { StartTask(ShowCounter(encoder, keys)); });
    HandleValue(
        keys, u"btStartingImpulse"_s, [&encoder] { return encoder.EncoderStart(); },
        [&encoder](double x) { StartTask(encoder.SetEncoderStart(Pulses(x))); });
    HandleValue(
        keys, u"btInterval"_s, [&encoder] { return encoder.EncoderStep(); },
        [&encoder](double x) { StartTask(encoder.SetEncoderStep(Pulses(x))); });
    keys.HandleStep(u"btEncoderIncrement"_s, [](double& x, int rate) { x = StepValue(x, rate, 1); });

    main.KeyRefresh.AddScannerSection([&keys, &scanner] {
        const TKeyWriter show(keys);
        const auto edge = [](int polarity) {
            return TranslateText(polarity == 1 ? u"Positive Edge"_s : u"Negative Edge"_s);
        };
        show.Choice(scanner.TriggerMode(), {u"bbTrigger"_s});
        show.Choice(scanner.TriggerInput.TriggerSource(), {u"bbTriggerSource"_s});

        show.Choice(scanner.TriggerInput.TriggerEvent(), {u"bbTriggerEvent"_s});
        show.Choice(scanner.TriggerInput.TriggerPosition(), {u"bbExtTrigInputPosition"_s});
        show.Text(u"btExtTrigPolar"_s, edge(scanner.TriggerInput.TriggerPolarity()));
        show.Text(u"btExtTrigInputDelay"_s, TimeText(scanner.TriggerInput.TriggerDelay()));

        show.OnOff(u"btTriggerOutputON"_s, scanner.TriggerOutput.TriggerOutEnable());
        show.Text(u"btTrigOutPolarity"_s, edge(scanner.TriggerOutput.TriggerOutPolarity()));
        show.Choice(scanner.TriggerOutput.TriggerOutPosition(), {u"bbTrigOutFunction"_s});
        show.Text(u"btTrigOutPort"_s, QString::number(scanner.TriggerOutput.TriggerOutPort() + 1));
        show.Text(u"btTriggerPulseWidth"_s, TimeText(scanner.TriggerOutput.GetTriggerOutPulseWidth()));

        show.Text(u"btStartingImpulse"_s, QString::number(scanner.Encoder.EncoderStart()));
        show.Text(u"btInterval"_s, QString::number(scanner.Encoder.EncoderStep()));
    });
}
