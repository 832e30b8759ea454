#include "app/files/pool_list_view.h"

#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "app/command_ids.h"
#include "app/conversion/list/open_list.h"
#include "app/files/pool_commands.h"
#include "kernel/ui/ui_resources.h"
#include "platform/base/text.h"
#include "platform/controls/list_view.h"
#include "platform/shell/clipboard.h"
#include "platform/shell/file_info.h"

// Each row of the control keeps the cookie of its item: the items may be gone before their rows are.

namespace {

DWORD CookieOf(HWND list, int row) {
    LVITEM item{.mask = LVIF_PARAM, .iItem = row};
    ListView_GetItem(list, &item);
    return static_cast<DWORD>(item.lParam);
}

std::unordered_map<DWORD, ConversionItem*> ItemsByCookie() {
    std::unordered_map<DWORD, ConversionItem*> items;
    for (const auto& item : MediaPool_Items()) items[item->cookie] = item.get();
    return items;
}

/// The rows are sorted by name. Behind those of the same name.
int PlaceOf(HWND list, const std::string& name) {
    int first = 0, last = ListView_GetItemCount(list);
    while (first < last) {
        const int middle = first + (last - first) / 2;
        char other[MAX_PATH_UTF8];
        ListView_GetItemText(list, middle, 0, other, sizeof other);
        if (lstrcmp(name.c_str(), other) < 0)
            last = middle;
        else
            first = middle + 1;
    }
    return first;
}

int IconOf(const ConversionItem& item) {
    return item.details && item.details->icon >= 0 ? item.details->icon : I_IMAGENONE;
}

void Insert(HWND list, const ConversionItem& item) {
    std::string name = Item_GetColumnText(item, COLUMN_NAME);
    const LVITEM row{.mask = LVIF_TEXT | LVIF_IMAGE | LVIF_PARAM,
                     .iItem = PlaceOf(list, name),
                     .pszText = name.data(),
                     .iImage = IconOf(item),
                     .lParam = static_cast<LPARAM>(item.cookie)};
    ListView_InsertItem(list, &row);
}

void ShowIcon(HWND list, int row, int icon) {
    LVITEM shown{.mask = LVIF_IMAGE, .iItem = row};
    ListView_GetItem(list, &shown);
    if (std::exchange(shown.iImage, icon) != icon) ListView_SetItem(list, &shown);
}

void OpenAgain(HWND list) {
    OpenList files;
    for (const ConversionItem* item : PoolList_Selection(list))
        if (item->record && !item->record->isOffline) OpenList_AddPath(files, item->record->path);
    if (!files.empty()) OpenList_OpenAll(files);
}

void ShowMenuAtFocus(HWND list, const PoolViewEvents& events) {
    RECT icon{};
    ListView_GetItemRect(list, ListView_GetNextItem(list, -1, LVNI_FOCUSED), &icon, LVIR_ICON);
    POINT corner{icon.left, icon.bottom};
    ClientToScreen(list, &corner);
    events.showMenu(corner);
}

/// The names of offline and of failed files have colours of their own, unless their rows are marked.
LRESULT OnCustomDraw(NMLVCUSTOMDRAW& drawing) {
    if (drawing.nmcd.dwDrawStage == CDDS_PREPAINT) return CDRF_NOTIFYITEMDRAW;
    if (drawing.nmcd.uItemState & CDIS_SELECTED) return CDRF_DODEFAULT;
    const ConversionItem* const item = MediaPool_FindItemByCookie(static_cast<DWORD>(drawing.nmcd.lItemlParam));
    if (item && item->record && item->record->isOffline) drawing.clrText = GetSysColor(COLOR_GRAYTEXT);
    if (item && item->status == ItemStatus::Error) drawing.clrText = FailureColour;
    return CDRF_DODEFAULT;
}

}  // namespace

HWND PoolList_Create(HWND parent, int id) {
    const HWND list = CreateWindow(
        WC_LISTVIEW, "",
        WS_CHILD | WS_BORDER | WS_TABSTOP | LVS_LIST | LVS_SHOWSELALWAYS | LVS_SHAREIMAGELISTS | LVS_AUTOARRANGE, 0, 0,
        0, 0, parent, ChildId(id), program.instance, nullptr);
    SendMessage(list, WM_SETFONT, reinterpret_cast<WPARAM>(QvGetUIFont(QVFONT_UI)), FALSE);
    ListView_SetImageList(list, SystemImageList(), LVSIL_SMALL);
    return list;
}

void PoolList_Fill(HWND list) {
    auto missing = ItemsByCookie();
    for (int row = ListView_GetItemCount(list) - 1; row >= 0; --row) {
        const auto item = missing.extract(CookieOf(list, row));
        if (item)
            ShowIcon(list, row, IconOf(*item.mapped()));
        else
            ListView_DeleteItem(list, row);
    }
    for (const auto& [cookie, item] : missing) Insert(list, *item);
}

std::vector<ConversionItem*> PoolList_Selection(HWND list) {
    const auto items = ItemsByCookie();
    std::vector<ConversionItem*> selected;
    for (int row = -1; (row = ListView_GetNextItem(list, row, LVNI_SELECTED)) >= 0;)
        if (const auto found = items.find(CookieOf(list, row)); found != items.end()) selected.push_back(found->second);
    return selected;
}

void PoolList_Select(HWND list, const std::vector<ConversionItem*>& items, const ConversionItem* current) {
    std::unordered_set<DWORD> wanted;
    for (const ConversionItem* item : items) wanted.insert(item->cookie);
    for (int row = 0; row < ListView_GetItemCount(list); ++row) {
        const DWORD cookie = CookieOf(list, row);
        const bool isCurrent = current && cookie == current->cookie;
        ListView_SetItemState(list, row, (wanted.contains(cookie) ? LVIS_SELECTED : 0) | (isCurrent ? LVIS_FOCUSED : 0),
                              LVIS_SELECTED | LVIS_FOCUSED);
        if (isCurrent) ListView_EnsureVisible(list, row, FALSE);
    }
}

ConversionItem* PoolList_Focused(HWND list) {
    const int row = ListView_GetNextItem(list, -1, LVNI_FOCUSED);
    return row < 0 ? nullptr : MediaPool_FindItemByCookie(CookieOf(list, row));
}

LRESULT PoolList_OnNotify(const NMHDR* header, const PoolViewEvents& events) {
    const HWND list = header->hwndFrom;
    switch (header->code) {
        case NM_CUSTOMDRAW:
            return OnCustomDraw(*reinterpret_cast<NMLVCUSTOMDRAW*>(const_cast<NMHDR*>(header)));
        case NM_RETURN:
        case NM_DBLCLK:
            OpenAgain(list);
            return 0;
        case NM_RCLICK: {
            POINT pointer;
            GetCursorPos(&pointer);
            events.showMenu(pointer);
            return TRUE;
        }
        case LVN_ITEMCHANGED:
            if (reinterpret_cast<const NMLISTVIEW*>(header)->uNewState & LVIS_FOCUSED) events.onCurrentFile();
            return 0;
        case LVN_BEGINDRAG:
        case LVN_BEGINRDRAG:
            events.beginDrag(header->code == LVN_BEGINDRAG);
            return 0;
        case LVN_KEYDOWN:
            break;
        default:
            return 0;
    }
    const auto& press = *reinterpret_cast<const NMLVKEYDOWN*>(header);
    switch (press.wVKey) {
        case VK_DELETE:
            // Held a little too long, it would also hit the files that move up meanwhile.
            if (!(press.flags & KF_REPEAT)) events.run(COMMAND_REMOVE);
            break;
        case 'A':
            if (GetKeyState(VK_CONTROL) < 0) ListView_SetItemState(list, -1, LVIS_SELECTED, LVIS_SELECTED);
            break;
        case 'C':
            if (const std::string paths = PathLines(PoolList_Selection(list));
                GetKeyState(VK_CONTROL) < 0 && !paths.empty())
                CopyTextToClipboard(list, paths);
            break;
        case VK_ESCAPE:
            // Losing the capture ends a drag.
            if (GetCapture() == GetParent(list)) ReleaseCapture();
            break;
        case VK_APPS:
            ShowMenuAtFocus(list, events);
            break;
        default:
            break;
    }
    return 0;
}
