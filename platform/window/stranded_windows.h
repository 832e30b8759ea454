#pragma once

#include "platform/window/core.h"

// Internal to the core.

/// To be called when the monitors lie otherwise. Some window managers leave windows where one has been, and a dialog
/// there locks the program. They have their turn first, since they also know what returns with the monitor.
void BringBackStrandedWindows();
/// To be called when a window is neither minimised nor maximised any more.
void BringBackIfStranded(Window& topLevel);
