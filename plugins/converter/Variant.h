#pragma once

#include <QString>

#include "plugins/converter/ReferenceModel.h"

// What differs between the two plug-ins. Each measures one kind of converter with the help of a reference of the other
// kind: light is made at port 1 and received at port 2.
struct TVariant {
    QString Name;
    QString Caption;     // of the form
    int Port;            // of the analyzer, where the reference stands
    QString Unit;        // of the formula's result
    QString PhaseTitle;  // of the table's column
    std::array<double, CoefficientCount> Coefficients;
    double ConstantLoss;  // dB

    // Where its files tell which model is chosen.
    QString KindSection;
    QString KindKey;

    // Each has always given its network the name of the other.
    QString NetworkFile;
    // The sibling programs take the network of this one from its other side.
    bool TurnedForSiblings;

    // What a new user begins with.
    TReferenceModel DefaultModel() const { return {TModelKind::Formula, Coefficients, ConstantLoss, {}}; }
};

extern const TVariant Kavik;
extern const TVariant Lumen;
