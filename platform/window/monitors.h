#pragma once

#include "platform/base/types.h"

// Internal to the core.

/// Reads the monitors of the desktop anew.
void RefreshMonitors();
/// All monitors together.
RECT VirtualScreen();
