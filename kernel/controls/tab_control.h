#pragma once

#include "platform/window/window.h"

// A strip of tabs. It shows no pages: the parent changes them when it is told.

inline constexpr char QVTABCONTROL_CLASS[] = "QvKrn_TabControl_Class";

constexpr DWORD QVTCS_UPWARD = 0x0001;
constexpr DWORD QVTCS_FOCUSRECT = 0x0020;
constexpr DWORD QVTCS_CLICKFOCUS = 0x0040;
constexpr DWORD QVTCS_ALTERNATESHAPE = 0x0080;
constexpr DWORD QVTCS_NORMALFONT = 0x0100;
constexpr DWORD QVTCS_BUFFERED = 0x0200;

struct tQVTABITEM {
    char text[32];
    int data;
    int checkValue;  ///< 0 is ticked
};
constexpr DWORD QVTABS_REORDER = 1;
constexpr DWORD QVTABS_CHECKBOXES = 2;
constexpr DWORD QVTABS_TIPS = 4;
/// What comes when the control is made, and with the messages for all tabs. More items follow the first one.
struct tQVTABS {
    DWORD size;  ///< of the whole record
    DWORD count;
    DWORD flags;
    tQVTABITEM items[1];
};

constexpr UINT QVTCM_GETCURRENT = 1537;
constexpr UINT QVTCM_SETCURRENT = 1538;
constexpr UINT QVTCM_GETTEXT = 1539;
constexpr UINT QVTCM_SETTEXT = 1540;
constexpr UINT QVTCM_GETDATA = 1541;
constexpr UINT QVTCM_SETDATA = 1542;
constexpr UINT QVTCM_GETTABS = 1543;
constexpr UINT QVTCM_SETTABS = 1544;
constexpr UINT QVTCM_DEFER = 1545;
constexpr UINT QVTCM_SETSTYLE = 1546;
constexpr UINT QVTCM_HITTEST = 1547;
constexpr UINT QVTCM_GAPAT = 1548;
constexpr UINT QVTCM_SHOWGAP = 1549;
constexpr UINT QVTCM_HIDEGAP = 1550;
constexpr UINT QVTCM_SETREORDER = 1551;
constexpr UINT QVTCM_ISREORDERING = 1552;
constexpr UINT QVTCM_SETFILLCOLOUR = 1553;
constexpr UINT QVTCM_GETCOUNT = 1554;

// By WM_NOTIFY. A selection, by click or key, comes as WM_COMMAND with the tab's data in the high word.
constexpr int QVTCN_RIGHTCLICK = 4096;
constexpr int QVTCN_REORDERED = 4097;
constexpr int QVTCN_CHECKBOX = 4098;
constexpr int QVTCN_BACKGROUND = 4099;
struct QVTABNOTIFY {
    NMHDR hdr;
    int index;
    int value;  ///< the new index, or the check box's value
};
/// Of QVTCN_BACKGROUND. The parent paints as if on itself; 0 leaves the ground to the control.
struct QVTABBACKGROUNDNOTIFY {
    NMHDR hdr;
    HDC dc;
    RECT* area;
    int dx, dy;  ///< the control's corner in the parent
};

extern "C" {
BOOL TabControlInitialize(HINSTANCE module, LPCSTR className);
BOOL TabControlTerminate(HINSTANCE module, LPCSTR className);
/// The edges between tabs, for who draws tabs like these. The list is the caller's.
HIMAGELIST TabControl_GenerateTransitions(BOOL alternateShape, SIZE* cellSize);
}
