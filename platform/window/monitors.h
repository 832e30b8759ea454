#pragma once

#include "platform/base/types.h"

// Internal to the core.

/// Reads the monitors of the desktop anew. False when they lie as before: panels change only what is free on them.
bool RefreshMonitors();
/// All monitors together.
RECT VirtualScreen();
