#pragma once

#include "platform/window/window.h"

// What the sliders of the kernel have in common: Fader, Spinner and Trackbar tell their owner of every movement by a
// scroll code, and it decides about steps. All three also exist without a window, inside of somebody else's.

// Beside the usual SB_ codes.
constexpr int QVSB_TRACKINGBEGINS = 9;

// Messages that all three understand. wParam: paint at once. lParam: the value.
constexpr UINT QVSLIDERM_GETPOSITION = 1546;
constexpr UINT QVSLIDERM_GETMINIMUM = 1547;
constexpr UINT QVSLIDERM_GETMAXIMUM = 1548;
constexpr UINT QVSLIDERM_SETRANGE = 1549;  ///< two signed words, the minimum in the low one
constexpr UINT QVSLIDERM_SETMINIMUM = 1550;
constexpr UINT QVSLIDERM_SETMAXIMUM = 1551;
constexpr UINT QVSLIDERM_SETPOSITION = 1552;
// Not of the Spinner.
constexpr UINT QVSLIDERM_SETHOME = 1553;   ///< where a double click leads
constexpr UINT QVSLIDERM_SETVALUE = 1575;  ///< kept for the owner
constexpr UINT QVSLIDERM_GETVALUE = 1576;
constexpr UINT QVSLIDERM_SETUSERDATA = 1577;
constexpr UINT QVSLIDERM_GETUSERDATA = 1578;

// Notices by WM_COMMAND, for those that were asked to give them.
constexpr WORD QVSLIDERN_SETFOCUS = 1;
constexpr WORD QVSLIDERN_KILLFOCUS = 2;
constexpr WORD QVSLIDERN_BUTTONDOWN = 3;
constexpr WORD QVSLIDERN_BUTTONUP = 4;

/// By WM_NOTIFY: a key that means nothing to the slider.
constexpr int QVSLIDERN_KEY = -102;
struct QVSLIDERKEYNOTIFY {
    NMHDR hdr;
    int key;
    int repeatCount;
    int flags;
};
