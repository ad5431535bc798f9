#include "calibration/procedures/PortExtension.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "calibration/procedures/ProcedureFrame.h"
#include "calibration/procedures/Procedures.h"
#include "foundation/FastIni.h"
#include "foundation/Keywords.h"
#include "foundation/NumericHelpers.h"
#include "foundation/RemoteErrors.h"
#include "foundation/Translate.h"
#include "foundation/Units.h"
#include "traces/Channels.h"
#include "traces/Marker.h"
#include "traces/MarkerList.h"
#include "traces/Measurement.h"

using std::numbers::pi;

namespace {

constexpr TErrorKind InvalidMethod{223, u"Invalid extension method specifier"};

constexpr TKeyword<TAutoExtMethod> MethodNames[] = {{QLatin1StringView("CSPN"), TAutoExtMethod::CurrentSpan},
                                                    {QLatin1StringView("AMKR"), TAutoExtMethod::ActiveMarker},
                                                    {QLatin1StringView("USPN"), TAutoExtMethod::UserSpan}};

double Loss(TComplex reading) {
    return -20 * std::log10(std::max(std::abs(reading), 1e-300));
}

bool IsZero(TComplex reading) {
    return std::abs(reading.real()) <= 1e-12 && std::abs(reading.imag()) <= 1e-12;
}

double Wrapped(double phase) {
    return std::remainder(phase, 2 * pi);
}

// The slope of the straight line that fits best.
double Slope(std::span<const double> x, std::span<const double> y) {
    const auto mean = [](std::span<const double> values) {
        double sum = 0;
        for (const double value : values) sum += value;
        return sum / static_cast<double>(values.size());
    };
    const double xMean = mean(x), yMean = mean(y);
    double xx = 0, xy = 0;
    for (size_t i = 0; i < x.size(); ++i) {
        xx += (x[i] - xMean) * (x[i] - xMean);
        xy += (x[i] - xMean) * (y[i] - yMean);
    }
    return xx > 0 ? xy / xx : 0;
}

}  // namespace

// ---- Settings

template <class T>
void TAutoPortExtension::Change(T& field, T value) {
    if constexpr (std::is_same_v<T, double>) {
        if (SameValue(field, value) || !std::isfinite(value)) return;
    } else if (field == value) {
        return;
    }
    field = value;
    FCalibrator.OnChange();
}

void TAutoPortExtension::SetMethod(TAutoExtMethod method) {
    if (method == FSettings.Method) return;
    FSettings.Method = method;
    Reset();
}

QString TAutoPortExtension::MethodText() const {
    return KeywordOf(MethodNames, FSettings.Method);
}

void TAutoPortExtension::SetMethodText(const QString& text) {
    SetMethod(ParseKeyword(MethodNames, text, InvalidMethod));
}

void TAutoPortExtension::SetUserStart(double mhz) {
    Change(FSettings.UserStart, mhz);
}
void TAutoPortExtension::SetUserStop(double mhz) {
    Change(FSettings.UserStop, mhz);
}
void TAutoPortExtension::SetIncludeLoss(bool on) {
    Change(FSettings.IncludeLoss, on);
}
void TAutoPortExtension::SetAdjustMismatch(bool on) {
    Change(FSettings.AdjustMismatch, on);
}

void TAutoPortExtension::LoadSettings(const TFastIni& ini, const QString& section) {
    const TAutoExtSettings preset;
    const int method = ini.ReadInteger(section, QStringLiteral("AutoExtMethod"), 0);
    SetMethod(static_cast<TAutoExtMethod>(std::clamp(method, 0, 2)));
    SetUserStart(ini.ReadFloat(section, QStringLiteral("AutoExtUserStart"), preset.UserStart));
    SetUserStop(ini.ReadFloat(section, QStringLiteral("AutoExtUserStop"), preset.UserStop));
    SetIncludeLoss(ini.ReadBool(section, QStringLiteral("AutoExtIncludeLoss"), false));
    SetAdjustMismatch(ini.ReadBool(section, QStringLiteral("AutoExtAdjMismatch"), false));
}

void TAutoPortExtension::SaveSettings(TFastIni& ini, const QString& section) const {
    const TAutoExtSettings preset;
    IniWriteIntegerIfNotDefault(ini, section, QStringLiteral("AutoExtMethod"), static_cast<int>(FSettings.Method), 0);
    IniWriteFloatIfNotDefault(ini, section, QStringLiteral("AutoExtUserStart"), FSettings.UserStart, preset.UserStart);
    IniWriteFloatIfNotDefault(ini, section, QStringLiteral("AutoExtUserStop"), FSettings.UserStop, preset.UserStop);
    IniWriteBoolIfNotDefault(ini, section, QStringLiteral("AutoExtIncludeLoss"), FSettings.IncludeLoss, false);
    IniWriteBoolIfNotDefault(ini, section, QStringLiteral("AutoExtAdjMismatch"), FSettings.AdjustMismatch, false);
}

// ---- Measurement

int TAutoPortExtension::Port() const noexcept {
    return FCalibrator.SelectedPortPath().Source;
}

bool TAutoPortExtension::IsDone(TExtStandard standard, int port) const noexcept {
    return port >= 0 && port < 2 && !FReadings[static_cast<size_t>(standard)][static_cast<size_t>(port)].Values.empty();
}

QCoro::Task<bool> TAutoPortExtension::Measure(TExtStandard standard) {
    auto frame = TProcedureFrame::Begin(FProcedures, {.Restart = true});
    if (!frame) co_return false;
    const int port = Port();
    TRangeView& view = FProcedures.Channels.ActiveChannelView();
    TMarkerList& markers = FProcedures.Channels.ActiveMarkerList();
    if (FSettings.Method == TAutoExtMethod::ActiveMarker && !markers.GetActiveMarker()) markers.AddMarker();

    TRange& range = frame->TemporaryCopy(view.Range());
    range.BuildCalRange(view.Calibr().CalRange());
    range.SetSourcePortUsed(port, true);
    TReadings& readings = FReadings[static_cast<size_t>(standard)][static_cast<size_t>(port)];
    readings = {range.Points().Frequency, {}};
    const bool done = co_await frame->Measure(TranslateText(QStringLiteral("Auto Port Extension")), false);

    const bool wanted = !readings.Frequency.empty();  // nobody has reset them meanwhile
    readings = {};
    const std::span<const TComplex> measured = range.Points().Corrected.Column(port, port);
    if (!done || !wanted || measured.size() < 2) co_return false;
    readings = {range.Points().Frequency, {measured.begin(), measured.end()}};
    co_return true;
}

void TAutoPortExtension::Reset() {
    FReadings = {};
    FCalibrator.OnChange();
}

// ---- Result

std::optional<TAutoPortExtension::TFound> TAutoPortExtension::Find(const TReadings& readings,
                                                                   TExtStandard standard) const {
    const std::vector<double>& mhz = readings.Frequency;
    const double first = mhz.front(), last = mhz.back();
    const bool atMarker = FSettings.Method == TAutoExtMethod::ActiveMarker;
    double low = first, high = last;
    if (atMarker) {
        const TMarker* const marker = FProcedures.Channels.ActiveMarker();
        if (!marker) return std::nullopt;
        low = marker->GetSweepFrequency() - 0.1 * (last - first);
        high = marker->GetSweepFrequency() + 0.1 * (last - first);
    } else if (FSettings.Method == TAutoExtMethod::UserSpan && !SameValue(FSettings.UserStart, FSettings.UserStop)) {
        std::tie(low, high) = std::minmax(FSettings.UserStart, FSettings.UserStop);
        low = std::clamp(low, first, last);
        high = std::clamp(high, first, last);
    }

    // The point below, but never the last one.
    const auto pointAt = [&mhz](double f) {
        const auto above = std::upper_bound(mhz.begin() + 1, mhz.end() - 1, f);
        return static_cast<size_t>(above - mhz.begin()) - 1;
    };
    const size_t begin = pointAt(low), end = std::max(pointAt(high), begin + 1);
    std::vector<double> x, lag;  // Hz, and by how much the reading lags, without jumps
    for (size_t i = begin; i <= end; ++i) {
        const TComplex value = readings.Values[i];
        double phase = IsZero(value) ? 0 : -std::arg(value);
        if (i > begin) {
            const TComplex before = readings.Values[i - 1];
            const bool known = !IsZero(value) && !IsZero(before);
            phase = lag.back() + (known ? Wrapped(std::arg(before) - std::arg(value)) : 0);
        }
        x.push_back(mhz[i] * 1e6);
        lag.push_back(phase);
    }

    TFound found;
    found.Delay = Slope(x, lag) / (2 * pi);
    if (atMarker) {
        // The phase itself tells the delay much better than its slope, but for whole periods.
        const double expected = 2 * pi * x[0] * found.Delay - (standard == TExtStandard::Short ? pi : 0);
        found.Delay -= Wrapped(expected - lag[0]) / (2 * pi * x[0]);
        found.Frequency1 = found.Frequency2 = (low + high) / 2;
    } else {
        found.Frequency1 = low + (high - low) / 4;
        found.Frequency2 = high - (high - low) / 4;
        found.LossAtDC = Loss(readings.Values.front());
    }
    const auto lossAt = [&](double f) {
        const size_t i = pointAt(f);
        const double width = mhz[i + 1] - mhz[i];
        const double part = width > 0 ? std::clamp((f - mhz[i]) / width, 0.0, 1.0) : 0;
        return std::lerp(Loss(readings.Values[i]), Loss(readings.Values[i + 1]), part);
    };
    found.Loss1 = lossAt(found.Frequency1);
    found.Loss2 = lossAt(found.Frequency2);
    return found;
}

void TAutoPortExtension::Apply() {
    const int port = Port();
    TFound sum;
    int count = 0;
    for (const TExtStandard standard : {TExtStandard::Open, TExtStandard::Short}) {
        if (!IsDone(standard, port)) continue;
        const auto found = Find(FReadings[static_cast<size_t>(standard)][static_cast<size_t>(port)], standard);
        if (!found) return;
        ++count;
        sum = {sum.Delay + found->Delay, found->Frequency1,        found->Frequency2,
               sum.Loss1 + found->Loss1, sum.Loss2 + found->Loss2, sum.LossAtDC + found->LossAtDC};
    }
    if (count == 0) return;
    // The wave has gone there and back.
    const auto oneWay = [count](double value) { return value / (2 * count); };
    const auto rounded = [](double value) { return RoundToSignificant(6, value); };
    double loss1 = oneWay(sum.Loss1), loss2 = oneWay(sum.Loss2);
    const double lossAtDC = oneWay(sum.LossAtDC);
    if (FSettings.AdjustMismatch) {
        loss1 -= lossAtDC;
        loss2 -= lossAtDC;
    }
    // Ripple may look like a loss that falls with the frequency. Its curve would end in a gain.
    if (!(loss1 > 0 && loss1 <= loss2)) loss1 = loss2 = (loss1 + loss2) / 2;

    TRange& range = FProcedures.Channels.ActiveRange();
    {
        const TRangeUpdate update(range);
        range.SetExtSelectPort(port);
        range.SetPortExtension(port, rounded(oneWay(sum.Delay)));
        range.SetPortExtensionsEnabled(true);
        if (FSettings.IncludeLoss) {
            const bool both = FSettings.Method != TAutoExtMethod::ActiveMarker;
            range.SetExtFreq1(sum.Frequency1);
            range.SetExtLoss1(rounded(loss1));
            range.SetExtLoss1Enabled(true);
            if (both) {
                range.SetExtFreq2(sum.Frequency2);
                range.SetExtLoss2(rounded(loss2));
            }
            range.SetExtLoss2Enabled(both);
        }
        // Otherwise the two losses hold all of it.
        if (FSettings.AdjustMismatch || FSettings.IncludeLoss)
            range.SetExtLossAtDC(FSettings.AdjustMismatch ? rounded(lossAtDC) : 0);
    }
    Reset();
}
