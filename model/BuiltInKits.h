#pragma once

#include <memory>
#include <vector>

#include "model/CalKit.h"

// All kits as they are before anybody has changed them: two without a definition, for 50 and 75 ohm, those of makers,
// and empty ones for the user.
std::vector<std::unique_ptr<TCalKit>> BuiltInKits(TCalKitsModule& module);
