#pragma once

#include <QCoroTask>
#include <QTimer>
#include <vector>

#include "foundation/Event.h"
#include "traces/TraceCurve.h"
#include "ui/ServiceForm.h"

class QLabel;
class TRange;
class TEmiStringGrid;
struct TMainModule;

struct TNeedleOptions {
    int SkipPoints = 0;      // so many at the beginning, where the sweep still settles
    double Threshold = 20;   // dB above the noise
    double Clearance = 0.1;  // MHz; nearer ones belong together
    bool BothSigns = true;   // also what is lower than the others; levels are relative to their mean then
};

// Points that stand out of the noise of a trace, in groups.
struct TNeedleGroup {
    double Level;      // dB, of the one that stands out most
    double Frequency;  // its, MHz
    int Count;
};
std::vector<TNeedleGroup> FindNeedles(const TTraceCurve& curve, const TNeedleOptions& options);

// Hunts for such points, and for those that the synthesizers cannot be set to, in many narrow sweeps of the active
// channel. It begins with a preset and leaves one behind. For service; its texts are not translated.
class TNeedleSearchFrm : public TServiceForm {
public:
    explicit TNeedleSearchFrm(TMainModule& main);

    void done(int result) override;

private:
    enum class TState { Idle, Running, Paused };
    enum class TSource { AbsA, AbsB, S11, S21 };

    // A line of the table: needles, or, without a level, the holes of a sweep.
    struct TFinding {
        double Start, Stop;  // of the sweep, MHz
        int Points;
        int Holes = 0;
        TNeedleGroup Needles{};
    };

    void LimitSettings();
    QCoro::Task<> Begin();
    void Start();
    void Stop();
    void Pause();
    void NextStroke();
    void SweepDone();
    QCoro::Task<> Calibrate();
    void SetStroke(double start, double stop, int points, int filter);
    void ShowFinding();
    QString CellText(int column, int row) const;
    void ShowStatus(const QString& status);

    TMainModule& FMain;
    TRange& FRange;

    double FMinFrequency = 15;
    double FMaxFrequency;
    int FFilter = 3000;
    int FStrokePoints = 10001;
    TNeedleOptions FOptions;
    bool FRandom = true;
    TSource FSource = TSource::S21;

    TState FState = TState::Idle;
    bool FCalibrating = false;
    double FStrokeSpan = 0;
    int FStrokeCount = 0;
    int FStrokeIndex = 0;
    int FNeedleCount = 0;
    int FHoleCount = 0;
    int FSeconds = 0;
    std::vector<TFinding> FFindings;
    QTimer FNeedleTimer;
    TListener FOnSweepDone;

    TEmiStringGrid* FGrid;
    QLabel* FStatus;
    QPushButton* FStartButton;
};
