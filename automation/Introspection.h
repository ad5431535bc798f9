#pragma once

#include <QString>

struct TBusObject;
struct TProgram;

// What an object offers, and which objects are below it now, as tools and libraries read it: XML.
QString Introspect(const TProgram& program, const TBusObject& object);
