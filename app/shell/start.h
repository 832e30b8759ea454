#pragma once

#include "app/program.h"

/// Brings everything up in order. NULL when the start has stopped; the reason was shown.
HWND App_Init(HINSTANCE instance, int showCommand);
/// Takes down what is there.
int App_Shutdown(int exitCode);
