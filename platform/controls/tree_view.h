#pragma once

#include <cstring>

#include "platform/controls/notifications.h"
#include "platform/screen/image_list.h"

// The tree view. Handles of items that are gone name nothing and are never given again, so handlers may insert and
// delete items inside every notification.

constexpr char WC_TREEVIEW[] = "SysTreeView32";

constexpr DWORD TVS_HASBUTTONS = 0x0001;
constexpr DWORD TVS_HASLINES = 0x0002;     ///< accepted without effect: the indent tells enough
constexpr DWORD TVS_LINESATROOT = 0x0004;  ///< buttons also stand before the top items
constexpr DWORD TVS_EDITLABELS = 0x0008;

using HTREEITEM = struct TreeItemHandle*;
inline const HTREEITEM TVI_ROOT = reinterpret_cast<HTREEITEM>(INT_PTR{-0x10000});
inline const HTREEITEM TVI_FIRST = reinterpret_cast<HTREEITEM>(INT_PTR{-0xFFFF});
inline const HTREEITEM TVI_LAST = reinterpret_cast<HTREEITEM>(INT_PTR{-0xFFFE});

constexpr UINT TVIF_TEXT = 0x01;
constexpr UINT TVIF_IMAGE = 0x02;
constexpr UINT TVIF_PARAM = 0x04;
constexpr UINT TVIF_STATE = 0x08;
constexpr UINT TVIF_HANDLE = 0x10;
constexpr UINT TVIF_SELECTEDIMAGE = 0x20;
constexpr UINT TVIS_SELECTED = 0x02;
constexpr UINT TVIS_DROPHILITED = 0x08;
constexpr UINT TVIS_EXPANDED = 0x20;
struct TVITEM {
    UINT mask;
    HTREEITEM hItem;
    UINT state;
    UINT stateMask;
    LPSTR pszText;
    int cchTextMax;
    int iImage;
    int iSelectedImage;
    int cChildren;
    LPARAM lParam;
};
struct TVINSERTSTRUCT {
    HTREEITEM hParent;       ///< null is the root, too
    HTREEITEM hInsertAfter;  ///< a sibling, TVI_FIRST or TVI_LAST
    TVITEM item;
};

constexpr UINT TVHT_NOWHERE = 0x01;
constexpr UINT TVHT_ONITEMICON = 0x02;
constexpr UINT TVHT_ONITEMLABEL = 0x04;
constexpr UINT TVHT_ONITEM = TVHT_ONITEMICON | TVHT_ONITEMLABEL;
constexpr UINT TVHT_ONITEMINDENT = 0x08;
constexpr UINT TVHT_ONITEMBUTTON = 0x10;
constexpr UINT TVHT_ONITEMRIGHT = 0x20;
struct TVHITTESTINFO {
    POINT pt;
    UINT flags;
    HTREEITEM hItem;
};

constexpr int TVSIL_NORMAL = 0;
constexpr UINT TVE_COLLAPSE = 1;
constexpr UINT TVE_EXPAND = 2;
constexpr UINT TVE_TOGGLE = 3;
constexpr UINT TVGN_ROOT = 0;
constexpr UINT TVGN_NEXT = 1;
constexpr UINT TVGN_PREVIOUS = 2;
constexpr UINT TVGN_PARENT = 3;
constexpr UINT TVGN_CHILD = 4;
constexpr UINT TVGN_FIRSTVISIBLE = 5;
constexpr UINT TVGN_DROPHILITE = 8;
constexpr UINT TVGN_CARET = 9;

// ---- Messages

constexpr UINT TVM_FIRST = 0x1100;
constexpr UINT TVM_INSERTITEM = TVM_FIRST + 0;
constexpr UINT TVM_DELETEITEM = TVM_FIRST + 1;
constexpr UINT TVM_EXPAND = TVM_FIRST + 2;
constexpr UINT TVM_GETITEMRECT = TVM_FIRST + 4;
constexpr UINT TVM_GETCOUNT = TVM_FIRST + 5;
constexpr UINT TVM_GETIMAGELIST = TVM_FIRST + 8;
constexpr UINT TVM_SETIMAGELIST = TVM_FIRST + 9;
constexpr UINT TVM_GETNEXTITEM = TVM_FIRST + 10;
constexpr UINT TVM_SELECTITEM = TVM_FIRST + 11;
constexpr UINT TVM_GETITEM = TVM_FIRST + 12;
constexpr UINT TVM_SETITEM = TVM_FIRST + 13;
constexpr UINT TVM_EDITLABEL = TVM_FIRST + 14;
constexpr UINT TVM_GETEDITCONTROL = TVM_FIRST + 15;
constexpr UINT TVM_HITTEST = TVM_FIRST + 17;
constexpr UINT TVM_CREATEDRAGIMAGE = TVM_FIRST + 18;
constexpr UINT TVM_ENSUREVISIBLE = TVM_FIRST + 20;
constexpr UINT TVM_ENDEDITLABELNOW = TVM_FIRST + 22;
constexpr UINT TVM_GETITEMHEIGHT = TVM_FIRST + 28;
constexpr UINT TVM_GETITEMSTATE = TVM_FIRST + 39;

template <typename Parameter>
LRESULT SendToTreeView(HWND tree, UINT message, WPARAM wParam, const Parameter* parameter) {
    return SendMessage(tree, message, wParam, parameter);
}

/// Null when there is no such parent.
inline HTREEITEM TreeView_InsertItem(HWND tree, const TVINSERTSTRUCT* item) {
    return reinterpret_cast<HTREEITEM>(SendToTreeView(tree, TVM_INSERTITEM, 0, item));
}
/// With all below it. Null and TVI_ROOT delete all items.
inline BOOL TreeView_DeleteItem(HWND tree, HTREEITEM item) {
    return SendToTreeView(tree, TVM_DELETEITEM, 0, item) != 0;
}
inline BOOL TreeView_DeleteAllItems(HWND tree) { return TreeView_DeleteItem(tree, TVI_ROOT); }
/// TRUE when it has changed.
inline BOOL TreeView_Expand(HWND tree, HTREEITEM item, UINT action) {
    return SendToTreeView(tree, TVM_EXPAND, action, item) != 0;
}
/// In client coordinates. FALSE for an item below a closed one.
inline BOOL TreeView_GetItemRect(HWND tree, HTREEITEM item, RECT* rectangle, BOOL labelOnly) {
    // The message has no other room for the item.
    std::memcpy(rectangle, &item, sizeof item);
    return SendToTreeView(tree, TVM_GETITEMRECT, static_cast<WPARAM>(labelOnly), rectangle) != 0;
}
inline UINT TreeView_GetCount(HWND tree) { return static_cast<UINT>(SendMessage(tree, TVM_GETCOUNT, 0, 0)); }
inline HIMAGELIST TreeView_SetImageList(HWND tree, HIMAGELIST images, int kind) {
    return reinterpret_cast<HIMAGELIST>(SendToTreeView(tree, TVM_SETIMAGELIST, static_cast<WPARAM>(kind), images));
}
inline HTREEITEM TreeView_GetNextItem(HWND tree, HTREEITEM item, UINT relation) {
    return reinterpret_cast<HTREEITEM>(SendToTreeView(tree, TVM_GETNEXTITEM, relation, item));
}
inline HTREEITEM TreeView_GetChild(HWND tree, HTREEITEM item) { return TreeView_GetNextItem(tree, item, TVGN_CHILD); }
inline HTREEITEM TreeView_GetNextSibling(HWND tree, HTREEITEM item) {
    return TreeView_GetNextItem(tree, item, TVGN_NEXT);
}
inline HTREEITEM TreeView_GetPrevSibling(HWND tree, HTREEITEM item) {
    return TreeView_GetNextItem(tree, item, TVGN_PREVIOUS);
}
inline HTREEITEM TreeView_GetFirstVisible(HWND tree) { return TreeView_GetNextItem(tree, nullptr, TVGN_FIRSTVISIBLE); }
inline HTREEITEM TreeView_GetSelection(HWND tree) { return TreeView_GetNextItem(tree, nullptr, TVGN_CARET); }
inline HTREEITEM TreeView_GetDropHilight(HWND tree) { return TreeView_GetNextItem(tree, nullptr, TVGN_DROPHILITE); }
/// TVGN_CARET selects, TVGN_FIRSTVISIBLE scrolls to the top, TVGN_DROPHILITE marks. Null is none.
inline BOOL TreeView_Select(HWND tree, HTREEITEM item, UINT kind) {
    return SendToTreeView(tree, TVM_SELECTITEM, kind, item) != 0;
}
inline BOOL TreeView_SelectItem(HWND tree, HTREEITEM item) { return TreeView_Select(tree, item, TVGN_CARET); }
inline BOOL TreeView_SelectSetFirstVisible(HWND tree, HTREEITEM item) {
    return TreeView_Select(tree, item, TVGN_FIRSTVISIBLE);
}
inline BOOL TreeView_SelectDropTarget(HWND tree, HTREEITEM item) {
    return TreeView_Select(tree, item, TVGN_DROPHILITE);
}
inline BOOL TreeView_GetItem(HWND tree, TVITEM* item) { return SendToTreeView(tree, TVM_GETITEM, 0, item) != 0; }
inline BOOL TreeView_SetItem(HWND tree, const TVITEM* item) { return SendToTreeView(tree, TVM_SETITEM, 0, item) != 0; }
inline UINT TreeView_GetItemState(HWND tree, HTREEITEM item, UINT mask) {
    return static_cast<UINT>(SendMessage(tree, TVM_GETITEMSTATE, reinterpret_cast<WPARAM>(item), mask));
}
inline HWND TreeView_EditLabel(HWND tree, HTREEITEM item) {
    return reinterpret_cast<HWND>(SendToTreeView(tree, TVM_EDITLABEL, 0, item));
}
inline HWND TreeView_GetEditControl(HWND tree) {
    return reinterpret_cast<HWND>(SendMessage(tree, TVM_GETEDITCONTROL, 0, 0));
}
inline BOOL TreeView_EndEditLabelNow(HWND tree, BOOL cancel) {
    return SendMessage(tree, TVM_ENDEDITLABELNOW, static_cast<WPARAM>(cancel), 0) != 0;
}
inline HTREEITEM TreeView_HitTest(HWND tree, TVHITTESTINFO* hit) {
    return reinterpret_cast<HTREEITEM>(SendToTreeView(tree, TVM_HITTEST, 0, hit));
}
/// A list of one picture, which belongs to the caller.
inline HIMAGELIST TreeView_CreateDragImage(HWND tree, HTREEITEM item) {
    return reinterpret_cast<HIMAGELIST>(SendToTreeView(tree, TVM_CREATEDRAGIMAGE, 0, item));
}
inline int TreeView_GetItemHeight(HWND tree) { return static_cast<int>(SendMessage(tree, TVM_GETITEMHEIGHT, 0, 0)); }

// ---- Notifications, besides those of all common controls

constexpr UINT TVN_SELCHANGED = static_cast<UINT>(-402);
constexpr UINT TVN_ITEMEXPANDED = static_cast<UINT>(-406);
constexpr UINT TVN_BEGINDRAG = static_cast<UINT>(-407);
constexpr UINT TVN_BEGINRDRAG = static_cast<UINT>(-408);
constexpr UINT TVN_BEGINLABELEDIT = static_cast<UINT>(-410);  ///< nonzero refuses it
constexpr UINT TVN_ENDLABELEDIT = static_cast<UINT>(-411);    ///< nonzero takes the text
constexpr UINT TVN_KEYDOWN = static_cast<UINT>(-412);

constexpr UINT TVC_UNKNOWN = 0;
constexpr UINT TVC_BYMOUSE = 1;
constexpr UINT TVC_BYKEYBOARD = 2;
struct NMTREEVIEW {
    NMHDR hdr;
    UINT action;  ///< TVE_ of expansions, TVC_ of selections
    TVITEM itemOld;
    TVITEM itemNew;
    POINT ptDrag;
};
struct NMTVDISPINFO {
    NMHDR hdr;
    TVITEM item;  ///< no text after a cancelled label edit
};
struct NMTVKEYDOWN {
    NMHDR hdr;
    WORD wVKey;
    UINT flags;
};
