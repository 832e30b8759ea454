#pragma once

#include "kernel/image/colorspace.h"
#include "platform/window/window.h"

// Chooses a colour: by its three channels, in a field of all hues, by numbers, or from anywhere on the screen.

inline constexpr char QVCOLORPICK_CLASS[] = "QvKrn_ColorPick_Class";

constexpr DWORD QVCPS_BROADCASTCHECK = 0x0002;
constexpr DWORD QVCPS_EDITS = 0x0004;
constexpr DWORD QVCPS_ALPHA = 0x0100;
constexpr DWORD QVCPS_RGBONLY = 0x0400;
constexpr DWORD QVCPS_NOTIFY = 0x1000;

constexpr UINT QVCPM_GETCOLOR = 1794;  ///< lParam: a QVDIBPIXEL
constexpr UINT QVCPM_SETCOLOR = 1795;
constexpr UINT QVCPM_GETHSL = 1796;  ///< lParam: a QVHSL
constexpr UINT QVCPM_SETHSL = 1797;
constexpr UINT QVCPM_GETCOLORSPACE = 1798;  ///< lParam: an int, 1 for hue, saturation and luminance
constexpr UINT QVCPM_SETCOLORSPACE = 1799;
constexpr UINT QVCPM_ALLOWCOLORSPACE = 1800;
constexpr UINT QVCPM_SHOWALPHA = 1801;

// By WM_COMMAND. The others only for those that asked for them.
constexpr WORD QVCPN_SETFOCUS = 1;
constexpr WORD QVCPN_KILLFOCUS = 2;
constexpr WORD QVCPN_BEGINDRAG = 3;
constexpr WORD QVCPN_ENDDRAG = 4;
constexpr WORD QVCPN_CHANGED = 0x0700;  ///< posted

extern "C" {
BOOL QvColorPickInitialize(HINSTANCE module, LPCSTR className);
BOOL QvColorPickTerminate(HINSTANCE module, LPCSTR className);
}
