#pragma once

#include <QCoroTask>
#include <QString>
#include <array>
#include <optional>
#include <vector>

#include "foundation/ComplexMaths.h"

class TCalibrator;
class TFastIni;
struct TProcedures;

// Where the frequencies lie that the extension is found at.
enum class TAutoExtMethod : int { CurrentSpan, UserSpan, ActiveMarker };
enum class TExtStandard : int { Open, Short };

struct TAutoExtSettings {
    TAutoExtMethod Method = TAutoExtMethod::CurrentSpan;
    // MHz. A span without width means the whole sweep.
    double UserStart = 1000, UserStop = 1000;
    bool IncludeLoss = false;
    bool AdjustMismatch = false;  // finds the loss at DC, too
};

// Finds the port extension for what lies between a port and an open or short: its delay, and on demand its loss. With
// both standards the errors of their ends fall out.
//
// Everything is about the active channel and the port that drives the selected way between ports.
class TAutoPortExtension {
public:
    TAutoPortExtension(TProcedures& procedures, TCalibrator& calibrator) noexcept
        : FProcedures(procedures), FCalibrator(calibrator) {}

    const TAutoExtSettings& Settings() const noexcept { return FSettings; }
    void SetMethod(TAutoExtMethod method);  // another one drops what was measured
    // "CSPN", "USPN", "AMKR". Another text throws TAbortError 223.
    QString MethodText() const;
    void SetMethodText(const QString& text);
    void SetUserStart(double mhz);
    void SetUserStop(double mhz);
    void SetIncludeLoss(bool on);
    void SetAdjustMismatch(bool on);

    void LoadSettings(const TFastIni& ini, const QString& section);
    void SaveSettings(TFastIni& ini, const QString& section) const;

    // Measures what is connected to the port. False when that was cancelled or is not possible; the standard counts as
    // not measured then.
    QCoro::Task<bool> Measure(TExtStandard standard);
    bool IsDone(TExtStandard standard, int port) const noexcept;

    // Sets the extension of the port and forgets the standards. Changes nothing without any, nor when the marker is
    // gone that the frequencies lie around.
    void Apply();
    void Reset();

private:
    struct TReadings {
        std::vector<double> Frequency;  // MHz
        TComplexVector Values;
    };
    struct TFound {
        double Delay = 0;  // s, there and back
        double Frequency1 = 0, Frequency2 = 0, Loss1 = 0, Loss2 = 0, LossAtDC = 0;
    };
    int Port() const noexcept;
    std::optional<TFound> Find(const TReadings& readings, TExtStandard standard) const;

    TProcedures& FProcedures;
    TCalibrator& FCalibrator;
    TAutoExtSettings FSettings;
    std::array<std::array<TReadings, 2>, 2> FReadings;  // [standard][port]
};
