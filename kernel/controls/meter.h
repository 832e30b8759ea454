#pragma once

#include "kernel/runtime/lang.h"
#include "platform/window/window.h"

// Shows the levels that its owner gives it, for up to six channels, and remembers what clipped.

struct tQVMETER;

inline constexpr char QVMETER_CLASS[] = "QvKrn_Meter_Class";
constexpr int QVMETER_CHANNELS = 6;

constexpr DWORD QVMES_VERTICAL = 0x0001;
constexpr DWORD QVMES_REVERSE = 0x0002;  ///< how much is taken away
constexpr DWORD QVMES_MENU = 0x0004;
constexpr DWORD QVMES_PEAKTEXT = 0x0008;
constexpr DWORD QVMES_PEAKBOX = 0x0010;    ///< a click resets it
constexpr DWORD QVMES_SCALEEACH = 0x0020;  ///< every channel has a frame and a scale, not all of them one
constexpr DWORD QVMES_WIDEGAPS = 0x0040;
constexpr DWORD QVMES_GAPS = 0x0080;
constexpr DWORD QVMES_SCALEFIRST = 0x0100;  ///< at the left or the bottom
constexpr DWORD QVMES_LABELSBETWEEN = 0x0200;
constexpr DWORD QVMES_HOLDVALLEYS = 0x0400;
constexpr DWORD QVMES_HOLDPEAKS = 0x0800;
constexpr DWORD QVMES_LABELS = 0x1000;
constexpr DWORD QVMES_DECIBELS = 0x2000;
constexpr DWORD QVMES_GRADIENT = 0x4000;
constexpr DWORD QVMES_FOLLOWSHAPE = 0x8000;
// Standard styles with a meaning of their own here.
constexpr DWORD QVMES_OWNGROUND = WS_TABSTOP;
constexpr DWORD QVMES_WHOLEBOX = WS_GROUP;
constexpr DWORD QVMES_SHAREDBOX = WS_THICKFRAME;

// Levels are integers, or the bits of a float once QVMEM_SETRANGE has said so. High word of wParam: how many lie in the
// array of lParam, or 0 for the first channel alone. Low word: paint at once.
constexpr UINT QVMEM_GETLEVELS = 1546;
constexpr UINT QVMEM_GETRANGE = 1547;
constexpr UINT QVMEM_SETLEVELS = 1548;
constexpr UINT QVMEM_SETRANGE = 1549;  ///< high word of wParam: floats
constexpr UINT QVMEM_GETSHOWNRANGE = 1550;
constexpr UINT QVMEM_SETSHOWNRANGE = 1551;  ///< 0: all of it
constexpr UINT QVMEM_GETSTYLE = 1552;
constexpr UINT QVMEM_SETSTYLE = 1553;
constexpr UINT QVMEM_GETCHANNELS = 1554;
constexpr UINT QVMEM_SETCHANNELS = 1555;
constexpr UINT QVMEM_GETFORMAT = 1556;
constexpr UINT QVMEM_SETFORMAT = 1557;
constexpr UINT QVMEM_GETMAXIMA = 1558;
constexpr UINT QVMEM_SETMAXIMA = 1559;
constexpr UINT QVMEM_RESETCLIP = 1560;
constexpr UINT QVMEM_RESETHOLDS = 1561;
constexpr UINT QVMEM_GETSIZE = 1562;
constexpr UINT QVMEM_SETCOLOURS = 1563;
constexpr UINT QVMEM_GETBAR = 1564;
constexpr UINT QVMEM_SETBLANK = 1565;
constexpr UINT QVMEM_SHOWCLIPVALUE = 1566;

struct QVMETERCOLOUR {
    float threshold;  ///< an amplitude
    COLORREF lit;
    COLORREF unlit;
};

// By WM_NOTIFY.
constexpr int QVMEN_MENUSELECT = -103;
constexpr int QVMEN_RANGE = 1646;
struct QVMETERMENUNOTIFY {
    NMHDR hdr;
    HMENU menu;
    int item;
    int flags;
    LPCSTR help;
};

/// Paints the ground of a part.
using QVMETERGROUND = void (*)(tQVMETER* meter, HDC dc, const RECT* area, int reserved, void* userData);

extern "C" {
BOOL MeterInitialize(HINSTANCE module, HQVLANG lang, LPCSTR className);
BOOL MeterTerminate(HINSTANCE module, LPCSTR className);

// Inside of somebody else's window, as the Trackbar does it.
int MeterInst_GetSize();
BOOL MeterInst_Init(tQVMETER* meter, DWORD style, const RECT* area, HWND host, int id);
void MeterInst_Deinit(tQVMETER* meter);
tQVMETER* MeterInst_SetOwnerHwnd(tQVMETER* meter, HWND host);
void MeterInst_SetSkinDib(tQVMETER* meter, const BITMAPINFO* skin, const POINT* point);
BOOL MeterInst_Draw(tQVMETER* meter, HDC dc, QVMETERGROUND ground, void* userData);
int MeterInst_Move(tQVMETER* meter, const RECT* area);
LRESULT MeterInst_Message(tQVMETER* meter, UINT message, WPARAM wParam, LPARAM lParam);
}
