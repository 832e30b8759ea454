#pragma once

#include "platform/controls/notifications.h"
#include "platform/controls/styles.h"
#include "platform/screen/image_list.h"

// The toolbar: flat buttons with pictures, some with their label beside it. What has no label in view shows it as its
// tip. The program's image lists stay its own.

constexpr char TOOLBARCLASSNAME[] = "ToolbarWindow32";

constexpr DWORD TBSTYLE_TOOLTIPS = 0x0100;      ///< all toolbars have tips
constexpr DWORD TBSTYLE_ALTDRAG = 0x0400;       ///< accepted without effect
constexpr DWORD TBSTYLE_FLAT = 0x0800;          ///< all toolbars are
constexpr DWORD TBSTYLE_LIST = 0x1000;          ///< labels stand beside the pictures; else they are only tips
constexpr DWORD TBSTYLE_REGISTERDROP = 0x4000;  ///< accepted without effect
constexpr DWORD TBSTYLE_EX_DRAWDDARROWS = 0x01;
constexpr DWORD TBSTYLE_EX_MIXEDBUTTONS = 0x08;  ///< only buttons with BTNS_SHOWTEXT show their label

constexpr BYTE BTNS_BUTTON = 0x00;
constexpr BYTE BTNS_SEP = 0x01;
constexpr BYTE BTNS_CHECK = 0x02;
constexpr BYTE BTNS_DROPDOWN = 0x08;
constexpr BYTE BTNS_SHOWTEXT = 0x40;

constexpr BYTE TBSTATE_CHECKED = 0x01;
constexpr BYTE TBSTATE_ENABLED = 0x04;  ///< without it a button is grey
constexpr BYTE TBSTATE_INDETERMINATE = 0x10;

struct TBBUTTON {
    int iBitmap;  ///< in the image lists; the width of a separator, 0 for the usual one
    int idCommand;
    BYTE fsState;
    BYTE fsStyle;
    DWORD_PTR dwData;
    INT_PTR iString;  ///< a place among the strings added, a text, or -1
};

// ---- Messages

constexpr UINT TB_ENABLEBUTTON = WM_USER + 1;
constexpr UINT TB_CHECKBUTTON = WM_USER + 2;
constexpr UINT TB_ISBUTTONENABLED = WM_USER + 9;
constexpr UINT TB_ISBUTTONCHECKED = WM_USER + 10;
constexpr UINT TB_SETSTATE = WM_USER + 17;
constexpr UINT TB_GETSTATE = WM_USER + 18;
constexpr UINT TB_ADDBITMAP = WM_USER + 19;
constexpr UINT TB_ADDBUTTONS = WM_USER + 20;
constexpr UINT TB_DELETEBUTTON = WM_USER + 22;
constexpr UINT TB_GETBUTTON = WM_USER + 23;
constexpr UINT TB_BUTTONCOUNT = WM_USER + 24;
constexpr UINT TB_COMMANDTOINDEX = WM_USER + 25;
constexpr UINT TB_ADDSTRING = WM_USER + 28;  ///< lParam: texts, each ended by NUL, and an empty one. The first's place
constexpr UINT TB_GETITEMRECT = WM_USER + 29;
constexpr UINT TB_BUTTONSTRUCTSIZE = WM_USER + 30;
constexpr UINT TB_SETBUTTONSIZE = WM_USER + 31;  ///< lParam: width and height. What needs more gets more
constexpr UINT TB_AUTOSIZE = WM_USER + 33;
constexpr UINT TB_GETTOOLTIPS = WM_USER + 35;
constexpr UINT TB_SETTOOLTIPS = WM_USER + 36;
constexpr UINT TB_SETROWS = WM_USER + 39;
constexpr UINT TB_GETROWS = WM_USER + 40;
constexpr UINT TB_GETBUTTONTEXT = WM_USER + 45;
constexpr UINT TB_SETIMAGELIST = WM_USER + 48;
constexpr UINT TB_GETIMAGELIST = WM_USER + 49;
constexpr UINT TB_GETRECT = WM_USER + 51;  ///< wParam: the command
constexpr UINT TB_SETHOTIMAGELIST = WM_USER + 52;
constexpr UINT TB_GETHOTIMAGELIST = WM_USER + 53;
constexpr UINT TB_SETDISABLEDIMAGELIST = WM_USER + 54;
constexpr UINT TB_GETDISABLEDIMAGELIST = WM_USER + 55;
constexpr UINT TB_GETBUTTONSIZE = WM_USER + 58;
constexpr UINT TB_HITTEST = WM_USER + 69;
constexpr UINT TB_SETEXTENDEDSTYLE = WM_USER + 84;
constexpr UINT TB_GETEXTENDEDSTYLE = WM_USER + 85;

/// TB_ADDBITMAP with this module and IDB_STD_SMALL_COLOR: the standard pictures.
inline const HINSTANCE HINST_COMMCTRL = reinterpret_cast<HINSTANCE>(INT_PTR{-1});
constexpr UINT_PTR IDB_STD_SMALL_COLOR = 0;
constexpr int STD_DELETE = 5;
constexpr int STD_FILESAVE = 8;
struct TBADDBITMAP {
    HINSTANCE hInst;
    UINT_PTR nID;
};

// ---- Notifications. A click is WM_COMMAND with code 0; TTN_NEEDTEXT comes with the button's command.

constexpr UINT TBN_DROPDOWN = static_cast<UINT>(-710);
struct NMTOOLBAR {
    NMHDR hdr;
    int iItem;  ///< the command
    TBBUTTON tbButton;
    int cchText;
    LPSTR pszText;
    RECT rcButton;
};
