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

constexpr UINT QVTBM_GETPOSITION = QVSLIDERM_GETPOSITION;
constexpr UINT QVTBM_GETMINIMUM = QVSLIDERM_GETMINIMUM;
constexpr UINT QVTBM_GETMAXIMUM = QVSLIDERM_GETMAXIMUM;
constexpr UINT QVTBM_SETRANGE = QVSLIDERM_SETRANGE;
constexpr UINT QVTBM_SETMINIMUM = QVSLIDERM_SETMINIMUM;
constexpr UINT QVTBM_SETMAXIMUM = QVSLIDERM_SETMAXIMUM;
constexpr UINT QVTBM_SETPOSITION = QVSLIDERM_SETPOSITION;
constexpr UINT QVTBM_SETHOME = QVSLIDERM_SETHOME;
constexpr UINT QVTBM_GETTRACK = 1566;
constexpr UINT QVTBM_FILLFROMHOME = 1567;
constexpr UINT QVTBM_FILL = 1568;
constexpr UINT QVTBM_SETVALUE = QVSLIDERM_SETVALUE;
constexpr UINT QVTBM_GETVALUE = QVSLIDERM_GETVALUE;
constexpr UINT QVTBM_SETUSERDATA = QVSLIDERM_SETUSERDATA;
constexpr UINT QVTBM_GETUSERDATA = QVSLIDERM_GETUSERDATA;

using QVTRACKBARSCROLL = LONG (*)(tQVTRACKBAR* trackbar, int id, void* userData, int code, int value);

extern "C" {
BOOL TrackbarInitialize(HINSTANCE module, LPCSTR className);
BOOL TrackbarTerminate(HINSTANCE module, LPCSTR className);
/// Carries out what a scroll message asks for. A page step of 0 is a tenth of the range. The position then.
LONG Trackbar_DefScrollProc(UINT message, WPARAM wParam, HWND trackbar, LONG lineStep, LONG pageStep);

// Inside of somebody else's window. The host keeps TrackbarInst_GetSize bytes for it, places it before it draws it, and
// hands on the mouse, also while it holds the capture that the trackbar took, and timer 42.
int TrackbarInst_GetSize();
void TrackbarInst_GetMinSize(tQVTRACKBAR* trackbar, SIZE* size);
BOOL TrackbarInst_Init(tQVTRACKBAR* trackbar, DWORD style, const RECT* area, HWND host, int id, QVTRACKBARSCROLL scroll,
                       void* userData);
LRESULT TrackbarInst_Message(tQVTRACKBAR* trackbar, UINT message, WPARAM wParam, LPARAM lParam);
int TrackbarInst_Move(tQVTRACKBAR* trackbar, const RECT* area);
int TrackbarInst_Draw(tQVTRACKBAR* trackbar, HDC dc);
int TrackbarInst_DrawThumb(tQVTRACKBAR* trackbar, HDC dc);
RECT TrackbarInst_GetThumbRect(tQVTRACKBAR* trackbar);
HBITMAP TrackbarInst_SetThumbBitmap(tQVTRACKBAR* trackbar, HBITMAP image, HBITMAP mask);
int TrackbarInst_SetId(tQVTRACKBAR* trackbar, int id);
LONG TrackbarInst_DefScrollProc(tQVTRACKBAR* trackbar, int code, LONG value, LONG lineStep, LONG pageStep);
}
