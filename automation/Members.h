#pragma once

#include <span>
#include <string_view>

class QString;
struct TBusMember;
class TRemoteCall;

// What the members of the object tree do. All that SCPI can, too, is a function of commands/ or of the model.

// A member, as a function of commands/Handlers.h.
struct TMemberRow {
    enum TFlags : unsigned {
        Plain = 0,
        TextOnly = 1,  // clients know its errors by their text alone
        Lasts = 2      // other calls of the same client are served meanwhile
    };

    std::string_view Name;                  // "SENSe.FREQuency.STARt", or "Application.NAME"
    void (*Run)(TRemoteCall&) = nullptr;    // reads a property, or is the method
    void (*Write)(TRemoteCall&) = nullptr;  // a property
    unsigned Flags = Plain;
};

// By subject.
std::span<const TMemberRow> CalculateMembers();
std::span<const TMemberRow> MarkerMembers();
std::span<const TMemberRow> DisplayMembers();
std::span<const TMemberRow> FileMembers();
std::span<const TMemberRow> StimulusMembers();
std::span<const TMemberRow> CorrectionMembers();
std::span<const TMemberRow> CalibrationMembers();
std::span<const TMemberRow> OffsetMembers();
std::span<const TMemberRow> SystemMembers();

// The row of a member of this interface: "PELDO.SCPI.SENSe.FREQuency".
const TMemberRow& FindMemberRow(const QString& interface, const TBusMember& member);
