#pragma once

#include "platform/window/window.h"

// A curve of straight lines between points, each to the right of the last one. The user adds, moves and deletes them.

inline constexpr char QVENVELOPE_CLASS[] = "QvKrn_Envelope_Class";

// The grid.
constexpr DWORD QVENS_GRIDMASK = 0x7000;
constexpr DWORD QVENS_NOGRID = 0x1000;
constexpr DWORD QVENS_CENTRELINES = 0x2000;

struct QVENVELOPEPOINT {
    LONG x, y;
    bool operator==(const QVENVELOPEPOINT&) const = default;
};

// wParam: paint at once, where nothing else is said.
constexpr UINT QVENM_RESET = 1536;
constexpr UINT QVENM_SETCAPACITY = 1537;
constexpr UINT QVENM_GETCAPACITY = 1538;
constexpr UINT QVENM_GETPOINTS = 1539;  ///< wParam: how many the buffer holds
constexpr UINT QVENM_SETPOINTS = 1540;  ///< wParam: how many there are
constexpr UINT QVENM_GETMINIMUMY = 1542;
constexpr UINT QVENM_SETMINIMUMY = 1543;
constexpr UINT QVENM_GETMAXIMUMY = 1544;
constexpr UINT QVENM_SETMAXIMUMY = 1545;
constexpr UINT QVENM_GETMINIMUMX = 1546;
constexpr UINT QVENM_SETMINIMUMX = 1547;
constexpr UINT QVENM_GETMAXIMUMX = 1548;
constexpr UINT QVENM_SETMAXIMUMX = 1549;
constexpr UINT QVENM_SETBACKGROUND = 1550;  ///< the bitmap becomes the control's
constexpr UINT QVENM_SETLEASTCOUNT = 1551;
constexpr UINT QVENM_GETLEASTCOUNT = 1552;
constexpr UINT QVENM_LOCKPOINT = 1553;        ///< wParam: lock or unlock. lParam: the point
constexpr UINT QVENM_SETNOTIFYWINDOW = 1554;  ///< it gets the same number with the selection. wParam: not in a drag
// wParam: a point. lParam: how far it may go.
constexpr UINT QVENM_SETLEASTY = 1555;
constexpr UINT QVENM_SETMOSTY = 1556;
constexpr UINT QVENM_SETLEASTX = 1557;
constexpr UINT QVENM_SETMOSTX = 1558;
constexpr UINT QVENM_FREEPOINT = 1559;
constexpr UINT QVENM_SETPOSITIONWINDOW = 1560;  ///< it gets the same number with the place of the mouse
constexpr UINT QVENM_SHOWDIAGONAL = 1561;
constexpr UINT QVENM_SETLINECOLOUR = 1562;
constexpr UINT QVENM_SETGROUNDCOLOUR = 1563;
constexpr UINT QVENM_SETCOLUMNS = 1564;
constexpr UINT QVENM_SETROWS = 1565;
constexpr UINT QVENM_CONTROLFORX = 1566;  ///< selections move sideways only with Ctrl
constexpr UINT QVENM_SETREADONLY = 1567;
constexpr UINT QVENM_NORMALISE = 1568;
constexpr UINT QVENM_SHOWMARKER = 1569;  ///< where the curve ends
constexpr UINT QVENM_SETMARKER = 1570;
constexpr UINT QVENM_SETMARKERWINDOW = 1571;  ///< it gets the same number with the marker's place
constexpr UINT QVENM_GETMARKER = 1572;

extern "C" {
BOOL EnvelopeInitialize(HINSTANCE module, LPCSTR className);
BOOL EnvelopeTerminate(HINSTANCE module, LPCSTR className);
}
