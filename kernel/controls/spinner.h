#pragma once

#include "kernel/controls/slider.h"

// Two step buttons beside an edit control, its buddy, and between them an area that sweeps the whole range when it is
// dragged. The number in the edit is the owner's: it gets WM_HSCROLL or WM_VSCROLL, calls Spinner_DefScrollProc with
// the number that it read from the edit, and writes the answer there.

inline constexpr char QVSPINNER_CLASS[] = "QvKrn_Spinner_Class";

constexpr DWORD QVSPINS_VERTICAL = 0x0001;
constexpr DWORD QVSPINS_FITDIALOG = 0x0002;
constexpr DWORD QVSPINS_DRAGAREA = 0x0030;
constexpr DWORD QVSPINS_TAPER = 0x0080;
constexpr DWORD QVSPINS_NOTIFY = 0x1000;
constexpr DWORD QVSPINS_NOFOCUS = 0x4000;
constexpr DWORD QVSPINS_GLYPHS = 0x8000;

constexpr UINT QVSPINM_GETPOSITION = 1546;
constexpr UINT QVSPINM_GETMINIMUM = 1547;
constexpr UINT QVSPINM_GETMAXIMUM = 1548;
constexpr UINT QVSPINM_SETRANGE = 1549;  ///< lParam: two signed words, the minimum in the low one
constexpr UINT QVSPINM_SETMINIMUM = 1550;
constexpr UINT QVSPINM_SETMAXIMUM = 1551;
constexpr UINT QVSPINM_SETPOSITION = 1552;
constexpr UINT QVSPINM_GETJOGLENGTH = 1566;
constexpr UINT QVSPINM_SETJOGLENGTH = 1567;
constexpr UINT QVSPINM_GETNOTIFYWINDOW = 1568;
constexpr UINT QVSPINM_SETNOTIFYWINDOW = 1569;
constexpr UINT QVSPINM_SETSTYLE = 1570;
constexpr UINT QVSPINM_GETBUDDY = 1571;
constexpr UINT QVSPINM_SETBUDDY = 1572;  ///< wParam: the edit or NULL. lParam: the longest text

extern "C" {
BOOL SpinnerInitialize(HINSTANCE module, LPCSTR className);
BOOL SpinnerTerminate(HINSTANCE module, LPCSTR className);
/// Carries out what a scroll message asks for. `typed`: the number in the buddy. The position then.
LONG Spinner_DefScrollProc(UINT message, WPARAM wParam, HWND spinner, LONG lineStep, LONG pageStep, LONG typed);
}
