#pragma once

#include <QCoroTask>
#include <QString>

#include "instrument/Device.h"

class TDevice;
class TECal;

// The electronic calibration module as remote clients use it. Ports count as clients do, from 1. What the module cannot
// do throws TAbortError.

// The receiving and the driving port of the analyzer for a procedure with the module, as the model counts them; they
// may be the same. 222: the analyzer doesn't have them.
TPortPair ModulePath(const TDevice& device, uint32_t receiver, uint32_t source);

// Finds out how the module is connected. From then on that is what procedures go by, without looking themselves; unless
// it was not found for both ports.
QCoro::Task<> OrientModule(TECal& module, TPortPair path);

// The switches, by the module's own ports. A way through takes ports that the analyzer could measure between, or 222.
QCoro::Task<> SwitchModulePort(TECal& module, uint32_t port, QString standard);
QCoro::Task<> SwitchModuleThru(TECal& module, const TDevice& device, uint32_t port1, uint32_t port2);
QString ModulePortState(const TECal& module, uint32_t port);

QCoro::Task<double> ModuleTemperature(TECal& module);  // degrees Celsius
