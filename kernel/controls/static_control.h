#pragma once

#include "platform/window/window.h"

// Shows a text, a link, or a picture. A text "#name" shows the bitmap of that name.

inline constexpr char QVSTATIC_CLASS[] = "QvKrn_Static_Class";

// The low four bits say how a text lies.
constexpr DWORD QVSTS_CENTER = 0x0001;
constexpr DWORD QVSTS_RIGHT = 0x0002;
constexpr DWORD QVSTS_FRAME = 0x0004;
constexpr DWORD QVSTS_LEFTNOWRAP = 0x000C;
constexpr DWORD QVSTS_LINK = 0x0010;  ///< takes clicks only with QVSTS_MOUSE
constexpr DWORD QVSTS_ZOOM = 0x0020;
constexpr DWORD QVSTS_MOUSE = 0x0040;
constexpr DWORD QVSTS_NOPREFIX = 0x0080;
constexpr DWORD QVSTS_SINGLELINE = 0x0100;
constexpr DWORD QVSTS_ELLIPSIS = 0x1000;
constexpr DWORD QVSTS_OWNCOLOURS = 0x2000;
constexpr DWORD QVSTS_NATURALSIZE = 0x4000;
constexpr DWORD QVSTS_STRETCH = 0x8000;

constexpr UINT QVSTM_LOADBITMAP = 1546;  ///< wParam: the module. lParam: the name
constexpr UINT QVSTM_SETBITMAP = 1547;   ///< it becomes the control's
constexpr UINT QVSTM_SETDIB = 1548;      ///< a packed picture, copied

constexpr int QVSTN_CLICK = -105;  ///< by WM_NOTIFY, of links

extern "C" {
BOOL StaticInitialize(HINSTANCE module, LPCSTR className);
BOOL StaticTerminate(HINSTANCE module, LPCSTR className);
}
