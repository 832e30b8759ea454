#pragma once

#include "platform/window/window.h"

// A see-through window over others that are busy: it takes their mouse, shows that the program works, and turns Esc
// into IDCANCEL for its parent.

inline constexpr char QVPLEXIGLAS_CLASS[] = "QvKrn_Plexiglas_Class";

extern "C" {
BOOL PlexiglasInitialize(HINSTANCE module, LPCSTR className);
BOOL PlexiglasTerminate(HINSTANCE module, LPCSTR className);
}
