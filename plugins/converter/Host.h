#pragma once

#include <QStringList>

#include "bus/Client.h"

// A program that starts the plug-ins and is driven by them.
struct THost {
    QString Key;    // that it puts on the command line
    QString Label;  // on the picture of the analyzer
    QString Service;
    QString Interfaces;   // what the names of its bus interfaces begin with
    QString ReadyMember;  // of its application object
    int PortCount;
    // The siblings let a person choose the port, and switch de-embedding on port by port and as a whole.
    bool IsSibling;

    TBusClient::TProgram Program() const;
};

// Null when the plug-in was not started by one of them.
const THost* FindHost(const QStringList& arguments);
