#pragma once

#include <QStringList>
#include <cstdint>

// What the command line asked for.
struct TStartOptions {
    bool Automation = false;              // "/Automation": started by the bus for its clients
    bool Register = false;                // "/REGSERVER": the bus is to do that from now on
    bool Unregister = false;              // "/UNREGSERVER"
    bool HiddenMode = false;              // "InvisibleMode": no windows
    bool QuietStart = false;              // "/Automation" or "InvisibleMode": no splash
    bool EnableSocketRequested = false;   // "EnableSocket:" and a port
    bool DisableSocketRequested = false;  // "DisableSocket"
    bool CommandLineSerialGiven = false;  // "SerialNumber:" and a number other than 0
    bool RestartMessageOff = false;       // "/restartmessage:off"
    int CommandLineSocketPort = 5025;
    uint32_t CommandLineSerial = 0;
};

// Once, at the start of the program. Switches stand anywhere in the arguments, in this spelling; other text is ignored.
// The first three are arguments of their own, in any letter case, and may begin with "-".
void ParseStartOptions(const QStringList& arguments);
const TStartOptions& StartOptions();

// Service functions that the delivered program does not offer; the build chooses them. Each kind has what the one
// before it has.
enum class TServiceBuild { None, Service, Eeprom, Full };
extern const TServiceBuild ServiceBuild;
