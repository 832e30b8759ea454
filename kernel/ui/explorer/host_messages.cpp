#include <algorithm>
#include <cstring>

#include "kernel/ui/explorer/explorer.h"
#include "kernel/ui/explorer/typed_path.h"
#include "platform/base/text.h"

// What the host asks of the window, and what the window sends itself.

namespace {

constexpr LRESULT AnswerToHostValue = 60'000;

}  // namespace

bool Explorer::HitTest(POINT screen, EXPHIT& hit) {
    hit.items = nullptr;
    const auto fill = [&](const ItemPlace& place, LONG_PTR handle, bool isInTree) {
        hit.items = place.folder ? place.folder->Items() : nullptr;
        hit.index = place.position;
        hit.handle = handle;
        hit.treePath = isInTree ? hit.path : nullptr;
        if (hit.path) lstrcpyn(hit.path, place.TreePath().c_str(), EXPLORER_PATHROOM);
    };
    const HWND under = WindowFromPoint(screen);
    const bool isInList = under == list.Window() || IsChild(list.Window(), under);
    if (const int row = isInList ? list.RowAt(screen) : -1; row >= 0) {
        fill(list.PlaceOf(row), row, false);
        return true;
    }
    const bool isInTree = under == tree.Window() || IsChild(tree.Window(), under);
    if (const std::shared_ptr<Folder> folder = isInTree ? tree.FolderAt(screen) : nullptr) {
        fill(PlaceOf(folder), reinterpret_cast<LONG_PTR>(folder->handle), true);
        return true;
    }
    if (const std::shared_ptr<Folder> selected = isInList ? tree.Selected() : nullptr)
        fill(PlaceOf(selected), reinterpret_cast<LONG_PTR>(selected->handle), false);
    return false;
}

void Explorer::Refresh(LPCSTR path) {
    if (browse.IsRunning()) return;
    tree.CancelEdit();
    const std::shared_ptr<Folder> selected = tree.Selected();
    if (!path || !*path || !selected) {
        tree.Refresh();
        if (!tree.Selected()) tree.SelectFirst();
        return;
    }
    const std::string file = path, folder = file.substr(0, file.rfind('\\') + 1);
    std::string shown = AddressOf(PlaceOf(selected));
    if (!shown.ends_with('\\')) shown += '\\';
    const std::shared_ptr<Folder> changed = EqualNoCase(folder, shown) ? selected
                                            : hasTopBand               ? FindTyped(folder, false)
                                                                       : tree.Root();
    if (changed) tree.RefreshFolder(changed);
}

void Explorer::RefreshPath(LPCSTR path) {
    if (browse.IsRunning() || !path || !*path) return;
    if (const std::shared_ptr<Folder> folder = tree.GoTo(path, false, false)) tree.RefreshFolder(folder);
}

/// The first path may be that of a folder, or of a file in one.
void Explorer::SelectPaths(tQVLIST* paths) {
    if (browse.IsRunning() || !paths || !paths->count) return;
    const std::shared_ptr<Folder> before = tree.Selected();
    const std::string first = QvList_Item<char>(paths, 0);
    std::string path = first;
    std::shared_ptr<Folder> folder = tree.GoTo(path, true, true);
    while (!folder && !(path = ParentTreePath(path)).empty()) folder = tree.GoTo(path, true, true);
    if (!folder) {
        tree.Select(before);
        return;
    }
    tree.RefreshFolder(folder);
    if (path == first) {
        SetFocus(tree.Window());
        return;
    }
    list.SelectPaths(paths);
    SetFocus(list.Window());
}

bool Explorer::GetCurrentItem(DWORD_PTR* data, tQVLIST* records) {
    const ItemPlace place = PlaceOf(tree.CommandTarget());
    if (!place.Item()) return false;
    if (data) *data = reinterpret_cast<DWORD_PTR>(place.Item()->data);
    if (records) AddRecord(records, place, EXPSEL_FOCUSED);
    return data || records;
}

void Explorer::SetColumnOrders(const int* orders) {
    if (browse.IsRunning() || !orders) return;
    for (auto& order : columnOrders) {
        std::copy_n(orders, EXPLORER_COLUMNS, order);
        orders += EXPLORER_COLUMNS;
        if (order[0] == order[1])
            for (int column = 0; column < EXPLORER_COLUMNS; ++column) order[column] = column;
    }
    if (view == ExplorerView::Details) list.ApplyColumnOrder();
}

LRESULT Explorer::HandlePrivate(UINT message, WPARAM wParam, LPARAM lParam) {
    auto* const records = reinterpret_cast<tQVLIST*>(lParam);
    switch (message) {
        case QVEXPM_SHOWADDRESS:
            address.ShowEntry(static_cast<int>(wParam));
            return 0;
        case QVEXPM_SETNOTIFYWINDOW:
            host = reinterpret_cast<HWND>(lParam);
            toolbar.MakeAnew();
            LayOut();
            return 0;
        case QVEXPM_GETSTATE:
            GetState(*reinterpret_cast<_initexpwindow*>(lParam));
            return 0;
        case QVEXPM_SETSTATE:
            SetState(*reinterpret_cast<const _initexpwindow*>(lParam));
            return 0;
        case QVEXPM_SETPREVIEWDELAY:
            previewDelay = static_cast<UINT>(lParam);
            return 0;
        case QVEXPM_GETSELECTION:
            return records ? list.AddRecords(records, wParam != 0, false) : 0;
        case QVEXPM_GETALLITEMS:
            return records ? list.AddRecords(records, false, true) : 0;
        case QVEXPM_GETCOLUMNORDERS:
            list.ReadColumns();
            std::memcpy(reinterpret_cast<void*>(lParam), columnOrders, sizeof columnOrders);
            return 0;
        case QVEXPM_SETCOLUMNORDERS:
            SetColumnOrders(reinterpret_cast<const int*>(lParam));
            return 0;
        case QVEXPM_HITTEST:
            return HitTest(PointFromLParam(static_cast<LPARAM>(wParam)), *reinterpret_cast<EXPHIT*>(lParam));
        case QVEXPM_SETDROPHILITE:
            if (wParam)
                drag.MarkFolder(reinterpret_cast<HTREEITEM>(lParam));
            else
                drag.MarkRow(static_cast<int>(lParam));
            return 0;
        case QVEXPM_REFRESH:
            Refresh(reinterpret_cast<LPCSTR>(lParam));
            return 0;
        case QVEXPM_SETHOSTVALUE:
            return AnswerToHostValue;  // nobody asks for the value
        case QVEXPM_GETCURRENTITEM:
            return GetCurrentItem(reinterpret_cast<DWORD_PTR*>(wParam), records);
        case QVEXPM_REFRESHPATH:
            RefreshPath(reinterpret_cast<LPCSTR>(lParam));
            return 0;
        case QVEXPM_RENAME:
            StartRename();
            return 0;
        case QVEXPM_DELETE:
            DeleteSelection();
            return 0;
        case QVEXPM_SELECTALL:
            list.SelectAll();
            return 0;
        case QVEXPM_SELECTPATHS:
            SelectPaths(records);
            return 0;
        case QVEXPM_NEWFOLDER:
            MakeNewFolder(wParam != 0);
            return 0;
        case QVEXPM_ADDFAVORITE:
            AddSelectionToFavorites();
            return 0;
        case QVEXPM_DRAGOVER:
            return drag.HearHost(reinterpret_cast<tQVLIST*>(wParam), PointFromLParam(lParam));
        case QVEXPM_DROP:
        case QVEXPM_DROPEX:
            drag.DropFromHost(reinterpret_cast<tQVLIST*>(wParam), PointFromLParam(lParam), message == QVEXPM_DROPEX);
            return 0;
        case QVEXPM_PREVIEW:
            list.StopPreview();
            if (lParam)
                list.PreviewSoon();
            else
                list.PreviewNow();
            return 0;
        case EXPLORER_BROWSESTEP:
            return browse.Step(reinterpret_cast<FolderListing*>(lParam));
        case EXPLORER_BROWSEDONE:
            EndOpening();
            return 0;
        case EXPLORER_LOOKAGAIN:
            LookAgain();
            return 0;
        default:
            return DefWindowProc(window, message, wParam, lParam);
    }
}
