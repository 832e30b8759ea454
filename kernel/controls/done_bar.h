#pragma once

#include "platform/window/window.h"

// A progress bar: a caption over the done part and the rest. An empty window text shows the percentage.

inline constexpr char QVDONEBAR_CLASS[] = "QvKrn_DoneBar_Class";

constexpr DWORD QVDBS_PERCENTAGE = 0x8000;  ///< behind the window text, too

constexpr UINT QVDBM_GETPOSITION = 1546;
constexpr UINT QVDBM_GETRANGE = 1547;
// wParam: paint at once. lParam: the value.
constexpr UINT QVDBM_SETPOSITION = 1548;
constexpr UINT QVDBM_SETRANGE = 1549;

extern "C" {
BOOL DoneBarInitialize(HINSTANCE module, LPCSTR className);
BOOL DoneBarTerminate(HINSTANCE module, LPCSTR className);
}
