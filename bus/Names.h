#pragma once

#include <QString>

// How the program is called on the session bus. Its objects are paths: "/SCPI/CALCulate/1/SELected", and "/" for the
// program itself.

// For everybody: whichever program runs, or a new one.
inline const QString ProgramService = QStringLiteral("PELDO.Application");
inline const QString AnalyzerService = QStringLiteral("ZM4800.Application");

// One running program and no other.
QString InstanceService(qint64 process);

// Where a program tells its plug-ins the name of its own instance.
constexpr auto ServiceVariable = "PELDO_BUS_NAME";

// The interface of an object is its path without the numbers: "PELDO.SCPI.CALCulate.SELected"; that of "/" is
// "PELDO.Application".
QString InterfaceOf(QStringView path, const QString& program = QStringLiteral("PELDO"));
