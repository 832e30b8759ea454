#pragma once

#include "platform/base/types.h"

// The kernel's controls, under the names by which every module and dialog template finds them.

constexpr LONG QVPREF_SYSTEMCOLOURS = 21;

extern "C" {
BOOL QvControls_Initialize(HINSTANCE module);
BOOL QvControls_Terminate(HINSTANCE module);
/// QVPREF_SYSTEMCOLOURS: they have changed.
void QvControls_UserPrefChanges(LONG reserved, LONG preference);
}
