#pragma once

#include <QString>
#include <QStringList>
#include <vector>

// What the program offers on the session bus: one table for the server, for introspection, and for whoever wants to
// know what there is. Objects are paths, and this is their tree; the members of each have the types of D-Bus.

struct TBusArgument {
    QString Name;  // none for the value itself
    QString Type;
};

struct TBusMember {
    enum class TKind { Property, Method, Signal };

    QString Name;
    TKind Kind = TKind::Property;
    QString Type{};                         // of the value, or of a method's answers, which may be several or none
    bool Writable = false;                  // a property
    bool Moves = false;                     // reading it changes a setting
    std::vector<TBusArgument> Arguments{};  // of a method

    // One by one.
    QStringList AnswerTypes() const;

    // Left out when all properties of an object are read at once, as browsers do: arrays may be long.
    bool OnlyByName() const { return Moves || Type == u"ad"; }
};

struct TBusNode {
    enum class TNumber { None, Optional, Required };

    QString Name;                    // the element of the path
    TNumber Number = TNumber::None;  // the next element is a number, counted from 1; one that is left out is 1
    std::vector<TBusMember> Members{};
    std::vector<TBusNode> Children{};
};

// From "/" on.
const TBusNode& BusTree();
