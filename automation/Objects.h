#pragma once

#include <QString>
#include <QStringView>
#include <vector>

struct TBusNode;
struct TProgram;

// What a client names by a path. It is nothing but that: each call reads its path anew, and each number in it is tested
// against what there is at that moment.
struct TBusObject {
    const TBusNode* Node;
    std::vector<int> Numbers{};  // of the path, in its order, as clients count; a missing one is 1
    QString Interface;
    bool AllNumbers = false;  // the path ends where a number may follow

    // Some objects are nothing without their number.
    bool HasInterface() const;
};

// Letter case does not matter. Throws TWrongCall for a path that leads nowhere, and TAbortError for the first number
// that is out of range: 201 for a channel that is not shown, and so on.
TBusObject FindObject(const TProgram& program, const QString& path);

// How many objects there are at present below one that numbers follow.
int CountObjects(const TProgram& program, const TBusObject& object);
