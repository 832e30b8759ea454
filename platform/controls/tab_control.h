#pragma once

#include "platform/controls/notifications.h"

// The tab control: a row of tabs over the area where the parent shows its pages. Outside its tabs it lets the mouse
// through, since the pages lie on it.

constexpr char WC_TABCONTROL[] = "SysTabControl32";

constexpr UINT TCIF_TEXT = 0x01;
constexpr UINT TCIF_PARAM = 0x08;
struct TCITEM {
    UINT mask;
    DWORD dwState;
    DWORD dwStateMask;
    LPSTR pszText;
    int cchTextMax;
    int iImage;
    LPARAM lParam;
};

constexpr UINT TCHT_NOWHERE = 0x01;
constexpr UINT TCHT_ONITEMLABEL = 0x04;
struct TCHITTESTINFO {
    POINT pt;
    UINT flags;
};

constexpr UINT TCM_FIRST = 0x1300;
constexpr UINT TCM_GETITEMCOUNT = TCM_FIRST + 4;
constexpr UINT TCM_GETITEM = TCM_FIRST + 5;
constexpr UINT TCM_SETITEM = TCM_FIRST + 6;
constexpr UINT TCM_INSERTITEM = TCM_FIRST + 7;
constexpr UINT TCM_DELETEITEM = TCM_FIRST + 8;
constexpr UINT TCM_DELETEALLITEMS = TCM_FIRST + 9;
constexpr UINT TCM_GETITEMRECT = TCM_FIRST + 10;
constexpr UINT TCM_GETCURSEL = TCM_FIRST + 11;
constexpr UINT TCM_SETCURSEL = TCM_FIRST + 12;  ///< tells nobody; the answer is the one before
constexpr UINT TCM_HITTEST = TCM_FIRST + 13;
constexpr UINT TCM_ADJUSTRECT = TCM_FIRST + 40;  ///< from the control's place to that of the pages, or back with TRUE

inline int TabCtrl_GetItemCount(HWND tabs) { return static_cast<int>(SendMessage(tabs, TCM_GETITEMCOUNT, 0, 0)); }
/// The place that it got, or -1.
inline int TabCtrl_InsertItem(HWND tabs, int index, const TCITEM* item) {
    return static_cast<int>(SendMessage(tabs, TCM_INSERTITEM, static_cast<WPARAM>(index), item));
}
inline BOOL TabCtrl_DeleteAllItems(HWND tabs) { return SendMessage(tabs, TCM_DELETEALLITEMS, 0, 0) != 0; }
inline int TabCtrl_GetCurSel(HWND tabs) { return static_cast<int>(SendMessage(tabs, TCM_GETCURSEL, 0, 0)); }
inline int TabCtrl_SetCurSel(HWND tabs, int index) {
    return static_cast<int>(SendMessage(tabs, TCM_SETCURSEL, static_cast<WPARAM>(index), 0));
}
inline void TabCtrl_AdjustRect(HWND tabs, BOOL larger, RECT* rectangle) {
    SendMessage(tabs, TCM_ADJUSTRECT, static_cast<WPARAM>(larger), rectangle);
}

constexpr UINT TCN_SELCHANGE = static_cast<UINT>(-551);
constexpr UINT TCN_SELCHANGING = static_cast<UINT>(-552);  ///< nonzero keeps the tab that is selected
