#pragma once

#include "platform/base/types.h"

// The kernel's controls, under the names by which every module and dialog template finds them.

extern "C" {
BOOL QvControls_Initialize(HINSTANCE module);
BOOL QvControls_Terminate(HINSTANCE module);
}
