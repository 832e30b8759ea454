#pragma once

#include "kernel/controls/slider.h"

// Two step buttons beside an edit control, its buddy, and between them an area that sweeps the whole range when it is
// dragged. The number in the edit is the owner's: it gets WM_HSCROLL or WM_VSCROLL, calls Spinner_DefScrollProc with
// the number that it read from the edit, and writes the answer there.

struct tQVSPINNER;

inline constexpr char QVSPINNER_CLASS[] = "QvKrn_Spinner_Class";

constexpr DWORD QVSPINS_VERTICAL = 0x0001;
constexpr DWORD QVSPINS_FITDIALOG = 0x0002;
constexpr DWORD QVSPINS_DRAGAREA = 0x0030;
constexpr DWORD QVSPINS_TAPER = 0x0080;
constexpr DWORD QVSPINS_NOTIFY = 0x1000;
constexpr DWORD QVSPINS_NOFOCUS = 0x4000;
constexpr DWORD QVSPINS_GLYPHS = 0x8000;

constexpr UINT QVSPINM_GETPOSITION = QVSLIDERM_GETPOSITION;
constexpr UINT QVSPINM_GETMINIMUM = QVSLIDERM_GETMINIMUM;
constexpr UINT QVSPINM_GETMAXIMUM = QVSLIDERM_GETMAXIMUM;
constexpr UINT QVSPINM_SETRANGE = QVSLIDERM_SETRANGE;
constexpr UINT QVSPINM_SETMINIMUM = QVSLIDERM_SETMINIMUM;
constexpr UINT QVSPINM_SETMAXIMUM = QVSLIDERM_SETMAXIMUM;
constexpr UINT QVSPINM_SETPOSITION = QVSLIDERM_SETPOSITION;
constexpr UINT QVSPINM_GETJOGLENGTH = 1566;
constexpr UINT QVSPINM_SETJOGLENGTH = 1567;
constexpr UINT QVSPINM_GETNOTIFYWINDOW = 1568;
constexpr UINT QVSPINM_SETNOTIFYWINDOW = 1569;
constexpr UINT QVSPINM_SETSTYLE = 1570;
constexpr UINT QVSPINM_GETBUDDY = 1571;
constexpr UINT QVSPINM_SETBUDDY = 1572;  ///< wParam: the edit or NULL. lParam: the longest text

using QVSPINNERSCROLL = LONG (*)(tQVSPINNER* spinner, int id, void* userData, int code, int value);

extern "C" {
BOOL SpinnerInitialize(HINSTANCE module, LPCSTR className);
BOOL SpinnerTerminate(HINSTANCE module, LPCSTR className);
/// Carries out what a scroll message asks for. `typed`: the number in the buddy. The position then.
LONG Spinner_DefScrollProc(UINT message, WPARAM wParam, HWND spinner, LONG lineStep, LONG pageStep, LONG typed);

// Inside of somebody else's window, as the Trackbar does it.
int SpinnerInst_GetSize();
BOOL SpinnerInst_Init(tQVSPINNER* spinner, DWORD style, const RECT* area, HWND host, int id, QVSPINNERSCROLL scroll,
                      void* userData);
void SpinnerInst_Deinit(tQVSPINNER* spinner);
int SpinnerInst_SetId(tQVSPINNER* spinner, int id);
tQVSPINNER* SpinnerInst_SetOwnerHwnd(tQVSPINNER* spinner, HWND host);
void SpinnerInst_SetScrollProc(tQVSPINNER* spinner, QVSPINNERSCROLL scroll, void* userData);
int SpinnerInst_Draw(tQVSPINNER* spinner, HDC dc);
int SpinnerInst_Move(tQVSPINNER* spinner, const RECT* area);
LRESULT SpinnerInst_Message(tQVSPINNER* spinner, UINT message, WPARAM wParam, LPARAM lParam);
LONG SpinnerInst_DefScrollProc(tQVSPINNER* spinner, int code, LONG value, LONG lineStep, LONG pageStep);
}
