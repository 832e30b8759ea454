#pragma once

#include "platform/controls/notifications.h"

// Messages of the class "tooltips_class32". A tool is a window or a part of one that has a tip.

inline constexpr char TOOLTIPS_CLASS[] = "tooltips_class32";

constexpr DWORD TTS_ALWAYSTIP = 0x01;

/// Tips for a control that takes them along wherever its pane goes, and destroys them at its own end. They also show
/// while its window isn't the active one.
HWND CreateTips();

constexpr UINT TTF_IDISHWND = 0x0001;  ///< `uId` is a window: the tool is all of it
constexpr UINT TTF_TRACK = 0x0020;     ///< shown and moved by messages, not by the pointer
constexpr UINT TTF_ABSOLUTE = 0x0080;
constexpr UINT TTF_TRANSPARENT = 0x0100;
struct TOOLINFO {
    UINT cbSize;
    UINT uFlags;
    HWND hwnd;
    UINT_PTR uId;
    RECT rect;
    HINSTANCE hinst;
    LPSTR lpszText;
};

constexpr UINT TTM_ACTIVATE = 0x0401;
constexpr UINT TTM_SETDELAYTIME = 0x0403;  ///< lParam: milliseconds
constexpr WPARAM TTDT_AUTOMATIC = 0;       ///< the others follow from the initial delay
constexpr WPARAM TTDT_RESHOW = 1;
constexpr WPARAM TTDT_AUTOPOP = 2;
constexpr WPARAM TTDT_INITIAL = 3;
constexpr UINT TTM_ADDTOOL = 0x0404;
constexpr UINT TTM_DELTOOL = 0x0405;
constexpr UINT TTM_NEWTOOLRECT = 0x0406;
constexpr UINT TTM_RELAYEVENT = 0x0407;  ///< lParam: a MSG that went to a tool's window
constexpr UINT TTM_SETTOOLINFO = 0x0409;
constexpr UINT TTM_UPDATETIPTEXT = 0x040C;
constexpr UINT TTM_TRACKACTIVATE = 0x0411;   ///< wParam: show; lParam: the tool
constexpr UINT TTM_TRACKPOSITION = 0x0412;   ///< on the screen
constexpr UINT TTM_SETMAXTIPWIDTH = 0x0418;  ///< lParam: of the text; longer ones get several lines
constexpr UINT TTM_ADJUSTRECT = 0x041F;  ///< from the place of the text to that of the window, or back with wParam 0

constexpr UINT TTN_NEEDTEXT = static_cast<UINT>(-520);
constexpr UINT TTN_SHOW = static_cast<UINT>(-521);
constexpr UINT TTN_POP = static_cast<UINT>(-522);
struct NMTTDISPINFO {
    NMHDR hdr;  ///< idFrom: the tool's id
    LPSTR lpszText;
    char szText[80];
    HINSTANCE hinst;  ///< `lpszText` is a string resource in it
    UINT uFlags;
    LPARAM lParam;
};
