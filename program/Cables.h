#pragma once

#include <QString>
#include <memory>
#include <span>
#include <vector>

#include "foundation/Event.h"

class TFastIni;
class TRangeView;

// A kind of cable, as the compensation of cable losses needs it.
struct TCableStd {
    QString Type;  // its name, at most 39 characters
    double VelocityFactor = 1;
    double Loss = 0;          // dB/m
    double Frequency = 1000;  // MHz, at which it has this loss
};

// The cables that the user can choose from: those built in, until another list is loaded. Kept in System/Cables.dat.
class TCables {
public:
    TCables();

    std::span<const TCableStd> List() const noexcept { return FList; }
    TEvent<> OnChange;

    // Cables count from 0. One that does not exist is not changed. Numbers are limited, a long name is cut.
    void SetCable(int i, TCableStd cable);
    bool InsertCable(int i);  // a new one after cable i; false when the list is full
    void DeleteCable(int i);
    void RestoreDefaults();

    // A bare name lies in the folder Cable; ".cbl" is added when there is no extension. They throw TFileError: the list
    // could not be written, or the file is no list of cables, and the present one stays.
    void SaveListFile(const QString& name) const;
    void LoadListFile(const QString& name);

    // The list for the next run of the program, when it has changed since it was taken last; else null. Whoever takes
    // it puts it on the disk.
    std::unique_ptr<const TFastIni> TakeChangedList();

private:
    void Changed();
    bool Read(const TFastIni& ini);

    std::vector<TCableStd> FList;
    bool FChanged = false;  // the file of a newer program is not touched without need
};

// The channel compensates the losses of this cable from now on, if it compensates any.
void UseCable(TRangeView& view, const TCableStd& cable);
