#pragma once

#include "platform/controls/notifications.h"
#include "platform/controls/styles.h"

// The rebar: bands along the top of a window, each with a grip and a child such as a toolbar. What the child tells its
// parent goes on to the rebar's.

constexpr char REBARCLASSNAME[] = "ReBarWindow32";

constexpr DWORD RBS_VARHEIGHT = 0x0200;
constexpr DWORD RBS_BANDBORDERS = 0x0400;

constexpr UINT RBBIM_STYLE = 0x0001;
constexpr UINT RBBIM_COLORS = 0x0002;  ///< accepted without effect
constexpr UINT RBBIM_CHILD = 0x0010;
constexpr UINT RBBIM_CHILDSIZE = 0x0020;
constexpr UINT RBBIM_SIZE = 0x0040;
constexpr UINT RBBIM_ID = 0x0100;
constexpr UINT RBBS_BREAK = 0x0001;  ///< begins a row
constexpr UINT RBBS_CHILDEDGE = 0x0004;
constexpr UINT RBBS_HIDDEN = 0x0008;
constexpr UINT RBBS_GRIPPERALWAYS = 0x0080;
constexpr UINT RBBS_NOGRIPPER = 0x0100;
struct REBARBANDINFO {
    UINT cbSize;
    UINT fMask;
    UINT fStyle;
    COLORREF clrFore;
    COLORREF clrBack;
    LPSTR lpText;
    UINT cch;
    int iImage;
    HWND hwndChild;
    UINT cxMinChild;
    UINT cyMinChild;
    UINT cx;
    HBITMAP hbmBack;
    UINT wID;
};

constexpr UINT RB_INSERTBAND = WM_USER + 1;  ///< wParam: the place, -1 for the end
constexpr UINT RB_DELETEBAND = WM_USER + 2;
constexpr UINT RB_SETBANDINFO = WM_USER + 6;
constexpr UINT RB_GETBANDCOUNT = WM_USER + 12;
constexpr UINT RB_IDTOINDEX = WM_USER + 16;
constexpr UINT RB_GETBARHEIGHT = WM_USER + 27;
constexpr UINT RB_GETBANDINFO = WM_USER + 29;
constexpr UINT RB_SHOWBAND = WM_USER + 35;  ///< lParam: show

/// Whenever the height changes: by a band that is shown or hidden, a new width, a new size of a child.
constexpr UINT RBN_HEIGHTCHANGE = static_cast<UINT>(-831);
