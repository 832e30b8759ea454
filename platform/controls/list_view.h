#pragma once

#include "platform/controls/notifications.h"
#include "platform/screen/image_list.h"

// The list view: items with an icon and a name. They stand in columns that scroll sideways, as rows with details, or as
// large icons; a view that is written into the window's style holds at once.

constexpr char WC_LISTVIEW[] = "SysListView32";

constexpr DWORD LVS_ICON = 0x0000;
constexpr DWORD LVS_REPORT = 0x0001;
constexpr DWORD LVS_LIST = 0x0003;
constexpr DWORD LVS_TYPEMASK = 0x0003;
constexpr DWORD LVS_SINGLESEL = 0x0004;
constexpr DWORD LVS_SHOWSELALWAYS = 0x0008;
constexpr DWORD LVS_SHAREIMAGELISTS = 0x0040;  ///< else the image list ends with the control
constexpr DWORD LVS_AUTOARRANGE = 0x0100;
constexpr DWORD LVS_EDITLABELS = 0x0200;
constexpr DWORD LVS_OWNERDRAWFIXED = 0x0400;  ///< of rows with details: WM_MEASUREITEM once, WM_DRAWITEM for each
constexpr DWORD LVS_NOSORTHEADER = 0x8000;    ///< the header takes no clicks
constexpr DWORD LVS_EX_HEADERDRAGDROP = 0x10;
constexpr DWORD LVS_EX_FULLROWSELECT = 0x20;

// ---- Items

constexpr UINT LVIF_TEXT = 0x01;
constexpr UINT LVIF_IMAGE = 0x02;
constexpr UINT LVIF_PARAM = 0x04;
constexpr UINT LVIF_STATE = 0x08;
constexpr UINT LVIS_FOCUSED = 0x01;
constexpr UINT LVIS_SELECTED = 0x02;
constexpr UINT LVIS_DROPHILITED = 0x08;
constexpr int I_IMAGECALLBACK = -1;  ///< likewise
constexpr int I_IMAGENONE = -2;

struct LVITEM {
    UINT mask;
    int iItem;
    int iSubItem;
    UINT state;
    UINT stateMask;
    LPSTR pszText;
    int cchTextMax;
    int iImage;
    LPARAM lParam;
};

constexpr UINT LVFI_PARAM = 0x01;
struct LVFINDINFO {
    UINT flags;
    LPARAM lParam;
};

constexpr UINT LVHT_NOWHERE = 0x01;
constexpr UINT LVHT_ONITEMICON = 0x02;
constexpr UINT LVHT_ONITEMLABEL = 0x04;
constexpr UINT LVHT_ONITEM = LVHT_ONITEMICON | LVHT_ONITEMLABEL;
struct LVHITTESTINFO {
    POINT pt;
    UINT flags;
    int iItem;
};

// Columns of the rows with details. The first one is the name.
constexpr UINT LVCF_FMT = 0x01;
constexpr UINT LVCF_WIDTH = 0x02;
constexpr UINT LVCF_TEXT = 0x04;
constexpr UINT LVCF_SUBITEM = 0x08;
constexpr int LVCFMT_LEFT = 0;
constexpr int LVCFMT_RIGHT = 1;
struct LVCOLUMN {
    UINT mask;
    int fmt;
    int cx;
    LPSTR pszText;
    int cchTextMax;
    int iSubItem;
    int iImage;
    int iOrder;
};

constexpr int LVSIL_NORMAL = 0;
constexpr int LVSIL_SMALL = 1;
constexpr int LVIR_BOUNDS = 0;
constexpr int LVIR_ICON = 1;
constexpr int LVIR_LABEL = 2;
constexpr int LVIR_SELECTBOUNDS = 3;
constexpr UINT LVNI_ALL = 0x00;
constexpr UINT LVNI_FOCUSED = LVIS_FOCUSED;
constexpr UINT LVNI_SELECTED = LVIS_SELECTED;
constexpr UINT LVNI_DROPHILITED = LVIS_DROPHILITED;
constexpr int LVSCW_AUTOSIZE = -1;  ///< as wide as the longest name needs

/// Compares the values of two items.
using PFNLVCOMPARE = int (*)(LPARAM a, LPARAM b, LPARAM sort);

// ---- Messages

constexpr UINT LVM_FIRST = 0x1000;
constexpr UINT LVM_GETIMAGELIST = LVM_FIRST + 2;
constexpr UINT LVM_SETIMAGELIST = LVM_FIRST + 3;
constexpr UINT LVM_GETITEMCOUNT = LVM_FIRST + 4;
constexpr UINT LVM_GETITEM = LVM_FIRST + 5;
constexpr UINT LVM_SETITEM = LVM_FIRST + 6;
constexpr UINT LVM_INSERTITEM = LVM_FIRST + 7;
constexpr UINT LVM_DELETEITEM = LVM_FIRST + 8;
constexpr UINT LVM_DELETEALLITEMS = LVM_FIRST + 9;
constexpr UINT LVM_GETNEXTITEM = LVM_FIRST + 12;
constexpr UINT LVM_FINDITEM = LVM_FIRST + 13;
constexpr UINT LVM_GETITEMRECT = LVM_FIRST + 14;
constexpr UINT LVM_GETSTRINGWIDTH = LVM_FIRST + 17;
constexpr UINT LVM_HITTEST = LVM_FIRST + 18;
constexpr UINT LVM_ENSUREVISIBLE = LVM_FIRST + 19;
constexpr UINT LVM_REDRAWITEMS = LVM_FIRST + 21;
constexpr UINT LVM_EDITLABEL = LVM_FIRST + 23;
constexpr UINT LVM_GETEDITCONTROL = LVM_FIRST + 24;
constexpr UINT LVM_GETCOLUMN = LVM_FIRST + 25;
constexpr UINT LVM_INSERTCOLUMN = LVM_FIRST + 27;
constexpr UINT LVM_DELETECOLUMN = LVM_FIRST + 28;
constexpr UINT LVM_GETCOLUMNWIDTH = LVM_FIRST + 29;
constexpr UINT LVM_SETCOLUMNWIDTH = LVM_FIRST + 30;
constexpr UINT LVM_GETHEADER = LVM_FIRST + 31;
constexpr UINT LVM_CREATEDRAGIMAGE = LVM_FIRST + 33;
constexpr UINT LVM_GETTOPINDEX = LVM_FIRST + 39;
constexpr UINT LVM_GETCOUNTPERPAGE = LVM_FIRST + 40;
constexpr UINT LVM_SETITEMSTATE = LVM_FIRST + 43;
constexpr UINT LVM_GETITEMSTATE = LVM_FIRST + 44;
constexpr UINT LVM_GETITEMTEXT = LVM_FIRST + 45;
constexpr UINT LVM_SETITEMTEXT = LVM_FIRST + 46;
constexpr UINT LVM_SETITEMCOUNT = LVM_FIRST + 47;  ///< makes room for that many
constexpr UINT LVM_SORTITEMS = LVM_FIRST + 48;
constexpr UINT LVM_GETSELECTEDCOUNT = LVM_FIRST + 50;
constexpr UINT LVM_SETEXTENDEDLISTVIEWSTYLE = LVM_FIRST + 54;  ///< wParam: a mask, 0 for all
constexpr UINT LVM_GETEXTENDEDLISTVIEWSTYLE = LVM_FIRST + 55;
constexpr UINT LVM_SETCOLUMNORDERARRAY = LVM_FIRST + 58;
constexpr UINT LVM_GETCOLUMNORDERARRAY = LVM_FIRST + 59;

template <typename Parameter>
LRESULT SendToListView(HWND list, UINT message, WPARAM wParam, const Parameter* parameter) {
    return SendMessage(list, message, wParam, parameter);
}

inline HIMAGELIST ListView_SetImageList(HWND list, HIMAGELIST images, int kind) {
    return reinterpret_cast<HIMAGELIST>(SendToListView(list, LVM_SETIMAGELIST, static_cast<WPARAM>(kind), images));
}
inline int ListView_GetItemCount(HWND list) { return static_cast<int>(SendMessage(list, LVM_GETITEMCOUNT, 0, 0)); }
inline BOOL ListView_GetItem(HWND list, LVITEM* item) { return SendToListView(list, LVM_GETITEM, 0, item) != 0; }
inline BOOL ListView_SetItem(HWND list, const LVITEM* item) { return SendToListView(list, LVM_SETITEM, 0, item) != 0; }
inline int ListView_InsertItem(HWND list, const LVITEM* item) {
    return static_cast<int>(SendToListView(list, LVM_INSERTITEM, 0, item));
}
inline BOOL ListView_DeleteItem(HWND list, int item) {
    return SendMessage(list, LVM_DELETEITEM, static_cast<WPARAM>(item), 0) != 0;
}
inline BOOL ListView_DeleteAllItems(HWND list) { return SendMessage(list, LVM_DELETEALLITEMS, 0, 0) != 0; }
/// The first item after `start` that has all the states asked for, or -1.
inline int ListView_GetNextItem(HWND list, int start, UINT states) {
    return static_cast<int>(SendMessage(list, LVM_GETNEXTITEM, static_cast<WPARAM>(start), MAKELPARAM(states, 0)));
}
inline int ListView_FindItem(HWND list, int start, const LVFINDINFO* wanted) {
    return static_cast<int>(SendToListView(list, LVM_FINDITEM, static_cast<WPARAM>(start), wanted));
}
inline BOOL ListView_GetItemRect(HWND list, int item, RECT* rectangle, int part) {
    rectangle->left = part;
    return SendToListView(list, LVM_GETITEMRECT, static_cast<WPARAM>(item), rectangle) != 0;
}
inline int ListView_GetStringWidth(HWND list, LPCSTR text) {
    return static_cast<int>(SendToListView(list, LVM_GETSTRINGWIDTH, 0, text));
}
inline int ListView_HitTest(HWND list, LVHITTESTINFO* hit) {
    return static_cast<int>(SendToListView(list, LVM_HITTEST, 0, hit));
}
inline BOOL ListView_EnsureVisible(HWND list, int item, BOOL partly) {
    return SendMessage(list, LVM_ENSUREVISIBLE, static_cast<WPARAM>(item), partly) != 0;
}
inline HWND ListView_EditLabel(HWND list, int item) {
    return reinterpret_cast<HWND>(SendMessage(list, LVM_EDITLABEL, static_cast<WPARAM>(item), 0));
}
inline HWND ListView_GetEditControl(HWND list) {
    return reinterpret_cast<HWND>(SendMessage(list, LVM_GETEDITCONTROL, 0, 0));
}
inline int ListView_InsertColumn(HWND list, int column, const LVCOLUMN* description) {
    return static_cast<int>(SendToListView(list, LVM_INSERTCOLUMN, static_cast<WPARAM>(column), description));
}
inline BOOL ListView_DeleteColumn(HWND list, int column) {
    return SendMessage(list, LVM_DELETECOLUMN, static_cast<WPARAM>(column), 0) != 0;
}
inline HWND ListView_GetHeader(HWND list) { return reinterpret_cast<HWND>(SendMessage(list, LVM_GETHEADER, 0, 0)); }
/// From left to right. FALSE unless the count is that of the columns.
inline BOOL ListView_GetColumnOrderArray(HWND list, int count, int* columns) {
    return SendToListView(list, LVM_GETCOLUMNORDERARRAY, static_cast<WPARAM>(count), columns) != 0;
}
inline BOOL ListView_SetColumnOrderArray(HWND list, int count, const int* columns) {
    return SendToListView(list, LVM_SETCOLUMNORDERARRAY, static_cast<WPARAM>(count), columns) != 0;
}
inline void ListView_SetExtendedListViewStyle(HWND list, DWORD style) {
    SendMessage(list, LVM_SETEXTENDEDLISTVIEWSTYLE, 0, static_cast<LPARAM>(style));
}
inline int ListView_GetColumnWidth(HWND list, int column) {
    return static_cast<int>(SendMessage(list, LVM_GETCOLUMNWIDTH, static_cast<WPARAM>(column), 0));
}
inline BOOL ListView_SetColumnWidth(HWND list, int column, int width) {
    return SendMessage(list, LVM_SETCOLUMNWIDTH, static_cast<WPARAM>(column), width) != 0;
}
/// A list of one picture, which belongs to the caller. `corner` gets its place in the list view.
inline HIMAGELIST ListView_CreateDragImage(HWND list, int item, POINT* corner) {
    return reinterpret_cast<HIMAGELIST>(SendToListView(list, LVM_CREATEDRAGIMAGE, static_cast<WPARAM>(item), corner));
}
inline int ListView_GetTopIndex(HWND list) { return static_cast<int>(SendMessage(list, LVM_GETTOPINDEX, 0, 0)); }
inline int ListView_GetCountPerPage(HWND list) {
    return static_cast<int>(SendMessage(list, LVM_GETCOUNTPERPAGE, 0, 0));
}
/// Item -1 stands for all.
inline void ListView_SetItemState(HWND list, int item, UINT state, UINT mask) {
    const LVITEM change{.state = state, .stateMask = mask};
    SendToListView(list, LVM_SETITEMSTATE, static_cast<WPARAM>(item), &change);
}
inline UINT ListView_GetItemState(HWND list, int item, UINT mask) {
    return static_cast<UINT>(SendMessage(list, LVM_GETITEMSTATE, static_cast<WPARAM>(item), mask));
}
inline int ListView_GetItemText(HWND list, int item, int subItem, LPSTR text, int size) {
    const LVITEM request{.iSubItem = subItem, .pszText = text, .cchTextMax = size};
    return static_cast<int>(SendToListView(list, LVM_GETITEMTEXT, static_cast<WPARAM>(item), &request));
}
inline void ListView_SetItemText(HWND list, int item, int subItem, LPSTR text) {
    const LVITEM change{.iSubItem = subItem, .pszText = text};
    SendToListView(list, LVM_SETITEMTEXT, static_cast<WPARAM>(item), &change);
}
inline void ListView_SetItemCount(HWND list, int count) {
    SendMessage(list, LVM_SETITEMCOUNT, static_cast<WPARAM>(count), 0);
}
inline BOOL ListView_SortItems(HWND list, PFNLVCOMPARE compare, LPARAM sort) {
    return SendMessage(list, LVM_SORTITEMS, static_cast<WPARAM>(sort), compare) != 0;
}
inline UINT ListView_GetSelectedCount(HWND list) {
    return static_cast<UINT>(SendMessage(list, LVM_GETSELECTEDCOUNT, 0, 0));
}

// ---- Notifications, besides those of all common controls

constexpr UINT LVN_ITEMCHANGED = static_cast<UINT>(-101);
constexpr UINT LVN_DELETEITEM = static_cast<UINT>(-103);
constexpr UINT LVN_DELETEALLITEMS = static_cast<UINT>(-104);  ///< nonzero: no LVN_DELETEITEM for each
constexpr UINT LVN_BEGINLABELEDIT = static_cast<UINT>(-105);  ///< nonzero refuses it
constexpr UINT LVN_ENDLABELEDIT = static_cast<UINT>(-106);    ///< nonzero takes the text, which may be rewritten
constexpr UINT LVN_COLUMNCLICK = static_cast<UINT>(-108);     ///< `iSubItem` is the column
constexpr UINT LVN_BEGINDRAG = static_cast<UINT>(-109);
constexpr UINT LVN_BEGINRDRAG = static_cast<UINT>(-111);
constexpr UINT LVN_GETDISPINFO = static_cast<UINT>(-150);
constexpr UINT LVN_KEYDOWN = static_cast<UINT>(-155);

/// Also of the mouse notifications; -1 is no item.
struct NMLISTVIEW {
    NMHDR hdr;
    int iItem;
    int iSubItem;
    UINT uNewState;
    UINT uOldState;
    UINT uChanged;
    POINT ptAction;
    LPARAM lParam;
};
struct NMLVDISPINFO {
    NMHDR hdr;
    LVITEM item;  ///< no text after a cancelled label edit
};
struct NMLVKEYDOWN {
    NMHDR hdr;
    WORD wVKey;
    UINT flags;
};
struct NMLVCUSTOMDRAW {
    NMCUSTOMDRAW nmcd;
    COLORREF clrText;
    COLORREF clrTextBk;
};
