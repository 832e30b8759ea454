#pragma once

#include <string>

#include "platform/base/types.h"

/// What the status bar says about a command while its menu item is selected. Empty for most others.
std::string CommandDescription(UINT command);
