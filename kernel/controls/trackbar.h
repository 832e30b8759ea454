#pragma once

#include "kernel/controls/slider.h"

// A thumb on a track, over a range of whole numbers. Steps and pages are the owner's work: it gets WM_HSCROLL or
// WM_VSCROLL and usually answers with Trackbar_DefScrollProc.

struct tQVTRACKBAR;

inline constexpr char QVTRACKBAR_CLASS[] = "QvKrn_Trackbar_Class";

constexpr DWORD QVTBS_VERTICAL = 0x0001;
constexpr DWORD QVTBS_DIRECTDRAG = 0x0004;
constexpr DWORD QVTBS_NOCLICKFOCUS = 0x0008;
constexpr DWORD QVTBS_SMALLTHUMB = 0x0010;
constexpr DWORD QVTBS_LOGARITHMIC = 0x0040;  ///< with QVTBS_TAPER
constexpr DWORD QVTBS_TAPER = 0x0080;
constexpr DWORD QVTBS_GROOVE = 0x0100;
constexpr DWORD QVTBS_NOARROWS = 0x0400;
constexpr DWORD QVTBS_ARROWS = 0x0800;
constexpr DWORD QVTBS_TICKS = 0x1000;
constexpr DWORD QVTBS_MORETICKS = 0x2000;
constexpr DWORD QVTBS_NOREPAINT = 0x4000;
constexpr DWORD QVTBS_NOTIFY = 0x8000;

constexpr UINT QVTBM_GETPOSITION = 1546;
constexpr UINT QVTBM_GETMINIMUM = 1547;
constexpr UINT QVTBM_GETMAXIMUM = 1548;
// wParam: paint at once. lParam: the value.
constexpr UINT QVTBM_SETRANGE = 1549;  ///< two signed words, the minimum in the low one
constexpr UINT QVTBM_SETMINIMUM = 1550;
constexpr UINT QVTBM_SETMAXIMUM = 1551;
constexpr UINT QVTBM_SETPOSITION = 1552;
constexpr UINT QVTBM_SETHOME = 1553;  ///< where a double click leads
constexpr UINT QVTBM_GETTRACK = 1566;
constexpr UINT QVTBM_FILLFROMHOME = 1567;
constexpr UINT QVTBM_FILL = 1568;
constexpr UINT QVTBM_SETVALUE = 1575;  ///< kept for the owner
constexpr UINT QVTBM_GETVALUE = 1576;
constexpr UINT QVTBM_SETUSERDATA = 1577;
constexpr UINT QVTBM_GETUSERDATA = 1578;

using QVTRACKBARSCROLL = LONG (*)(tQVTRACKBAR* trackbar, int id, void* userData, int code, int value);

extern "C" {
BOOL TrackbarInitialize(HINSTANCE module, LPCSTR className);
BOOL TrackbarTerminate(HINSTANCE module, LPCSTR className);
/// Carries out what a scroll message asks for. 0 for a step means the usual one. The position then.
LONG Trackbar_DefScrollProc(UINT message, WPARAM wParam, HWND trackbar, LONG lineStep, LONG pageStep);
}
