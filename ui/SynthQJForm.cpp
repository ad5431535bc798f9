#include <QBoxLayout>
#include <QLabel>
#include <QPointer>
#include <QPushButton>

#include "controls/NumberBox.h"
#include "foundation/Waits.h"
#include "instrument/Instrument.h"
#include "sweep/ScannerModule.h"
#include "ui/MainModule.h"
#include "ui/ServiceForm.h"
#include "ui/SynthesizerForms.h"

using namespace Qt::StringLiterals;

namespace {

QCoro::Task<> ShowCounter(TEncoder& encoder, QPointer<QLineEdit> value) {
    const int counter = co_await encoder.ReadEncoderCounter();
    if (value) value->setText(QString::number(counter));
}

QCoro::Task<> ResetCounter(TEncoder& encoder, QPointer<QLineEdit> value) {
    co_await encoder.ResetEncoder();
    co_await ShowCounter(encoder, value);
}

class TSynthQJForm : public TServiceForm {
public:
    explicit TSynthQJForm(TMainModule& main);

private:
    void AddAttenuators(QBoxLayout& column);
    void AddEncoder(QBoxLayout& column, TScanner& scanner);

    TQJSettings FSettings;
    TListeners FOnMissedPulse;
};

TSynthQJForm::TSynthQJForm(TMainModule& main)
    : TServiceForm(&main.MainFrm, u"SynthQJ"_s, u"Параметры синтезаторов QJv1"_s),
      FSettings(main.Instrument.SynthQJ.Settings()) {
    auto* const left = new QVBoxLayout;
    auto* const right = new QVBoxLayout;
    for (QBoxLayout* column : {left, right}) Contents->addLayout(column);

    auto* const synthesis = new TServiceGroup(*this, u" Параметры синтезаторов "_s);
    synthesis->AddNumber(u"edIFAccuracy"_s, u"Точность ПЧ, Hz"_s, FSettings.IFAccuracy, 1e-6).setEnabled(false);
    synthesis->AddNumber(u"edMinFrequency"_s, u"Мин.частота, MHz"_s, FSettings.MinFrequency);
    synthesis->AddNumber(u"edLowBand"_s, u"Переключение, MHz"_s, FSettings.LowBand);
    synthesis->AddNumber(u"edMaxFrequency"_s, u"Макс.частота, MHz"_s, FSettings.MaxFrequency);
    synthesis->AddSwitch(u"cbAltIF"_s, u"Альтернативная ПЧ"_s, FSettings.AltIF);
    left->addWidget(synthesis);

    auto* const delays = new TServiceGroup(*this, u" Задержки, мкс "_s);
    delays->AddInteger(u"edMeasureDelay"_s, u"Измерения на точку"_s, FSettings.MeasureDelay);
    delays->AddInteger(u"edPortSwitch"_s, u"Переключения порта"_s, FSettings.PortSwitchDelay);
    delays->AddInteger(u"edBackScanDelay"_s, u"Обратный ход"_s, FSettings.BackScanDelay);
    left->addWidget(delays);

    auto* const power = new TServiceGroup(*this, u" Управление синтезаторами "_s, 2);
    power->AddRadio({{u"rbConstantPWR"_s, u"Константа"_s},
                     {u"rbMeandrPWR"_s, u"Меандр мощностью"_s},
                     {u"rbRampPWR"_s, u"Пила мощностью"_s},
                     {u"rbStandartPWR"_s, u"Стандартная калибровка"_s}},
                    FSettings.PowerMode);
    power->AddInteger(u"EditConstantRF"_s, u"OUT_PWR_RF"_s, FSettings.ConstantRF);
    power->AddInteger(u"edCodeShift"_s, u"Симещение"_s, FSettings.CodeShift);
    power->AddInteger(u"EditConstantLO"_s, u"OUT_PWR_LO"_s, FSettings.ConstantLO);
    power->AddInteger(u"EditCAP"_s, u"CAP сдвиг"_s, FSettings.CapShift);
    right->addWidget(power);
    AddAttenuators(*right);
    AddEncoder(*left, main.ScannerModule.Scanner);
    for (QBoxLayout* column : {left, right}) column->addStretch();

    AddButton(u"SetDefaults_Button"_s, u"По умолчанию"_s, [this, &main] {
        FSettings.SetDefaults(main.Instrument.Device.ModelIndex());
        ShowValues();
    });
    AddButton(u"ButtonApply"_s, u"Применить"_s, [this, &main] {
        if (!ReadValues()) return;
        accept();
        main.Instrument.SynthQJ.ApplySettings(FSettings);
    });
    AddButton(u"ButtonCancel"_s, u"Отмена"_s, [this] { reject(); });
}

void TSynthQJForm::AddAttenuators(QBoxLayout& column) {
    auto* const group = new TServiceGroup(*this, u" Управление аттенюаторами и усилителями "_s, 2);
    group->AddRadio({{u"rbConstantAtt"_s, u"Константа"_s},
                     {u"rbMeandrAtt"_s, u"Меандр мощностью"_s},
                     {u"rbRampAtt"_s, u"Пила мощностью"_s},
                     {u"rbStandartAtt"_s, u"Стандартная калибровка"_s}},
                    FSettings.AttMode);
    group->AddInteger(u"EditConstantAtt"_s, u"Константа"_s, FSettings.ConstantAtt);
    const QStringList losses{u"  0 dB"_s, u" -6 dB"_s, u"-12 dB"_s, u"-18 dB"_s};
    for (int i = 0; i < 2; ++i)
        group->AddList(u"cbPort%1Att"_s.arg(i + 3), u"Port%1"_s.arg(i + 3), losses,
                       FSettings.PortAtt[static_cast<size_t>(i)]);
    const QStringList gains{u"  0 dB"_s, u" +12 dB"_s};
    for (int i = 0; i < 4; ++i)
        group->AddList(u"cbIF%1Amp"_s.arg(i + 1), u"IF%1"_s.arg(i + 1), gains, FSettings.IFAmp[static_cast<size_t>(i)]);
    column.addWidget(group);
}

void TSynthQJForm::AddEncoder(QBoxLayout& column, TScanner& scanner) {
    TEncoder& encoder = scanner.Encoder;
    auto* const group = new QGroupBox(u" Энкодер "_s);
    auto* const value = new QLineEdit;
    value->setObjectName(u"edValue"_s);
    value->setAccessibleName(u"Значение счетчика"_s);
    value->setReadOnly(true);
    auto* const layout = new QHBoxLayout(group);
    layout->addWidget(new QLabel(value->accessibleName()));
    layout->addWidget(value);
    layout->addWidget(
        CreateButton(u"btRequest"_s, u"Запрос"_s, [&encoder, value] { StartTask(ShowCounter(encoder, value)); }));
    layout->addWidget(
        CreateButton(u"btReset"_s, u"Сброс"_s, [&encoder, value] { StartTask(ResetCounter(encoder, value)); }));
    column.addWidget(group);

    // Visible only if the analyzer has missed pulses. The buttons beside it must not move when it appears.
    auto* const missed = new QLabel(u"Пропуск СИ"_s);
    missed->setObjectName(u"pnSkip"_s);
    missed->setAutoFillBackground(true);
    missed->setPalette(QPalette(Qt::green, Qt::green));
    QSizePolicy place = missed->sizePolicy();
    place.setRetainSizeWhenHidden(true);
    missed->setSizePolicy(place);
    layout->addWidget(missed);
    const auto showMissed = [&scanner, missed] { missed->setVisible(scanner.SyncFail()); };
    for (const TEvent<>* event : {&scanner.OnOverload, &scanner.OnSweepComplete, &scanner.OnNotReady})
        FOnMissedPulse += event->Listen(showMissed);
    showMissed();
}

}  // namespace

void ShowSynthQJForm(TMainModule& main) {
    (new TSynthQJForm(main))->open();
}
