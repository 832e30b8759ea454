#pragma once

#include "platform/base/types.h"

// The kernel's controls, under the names by which every module and dialog template finds them. The header of each is
// what its owners use. Where there is much behind it, the record of a window, the places that painting and mouse share,
// and the picture have files of their own.

constexpr LONG QVPREF_SYSTEMCOLOURS = 21;

extern "C" {
BOOL QvControls_Initialize(HINSTANCE module);
BOOL QvControls_Terminate(HINSTANCE module);
/// QVPREF_SYSTEMCOLOURS: they have changed.
void QvControls_UserPrefChanges(LONG reserved, LONG preference);
}
