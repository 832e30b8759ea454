#include <algorithm>
#include <cstdlib>
#include <utility>

#include "platform/controls/tree_view_window.h"

// The tree view under the user's hands.

namespace {

void EditAfterClick(Window& window) {
    StopLayerTimer(window, EditAfterClick);
    if (GetFocus() != window.handle) return;
    TreeView_EditLabel(window.handle, TreeView_GetSelection(window.handle));
}

}  // namespace

// ---- Mouse

void TreeView::PressButton(UINT button, POINT point) {
    if (press_) return;  // the first button counts until it is released
    const bool hadFocus = HasFocus();
    StopLayerTimer(*FindWindowRecord(window_), EditAfterClick);
    SetFocus(window_);
    UINT part = 0;
    const TreeItem* const item = HitTest(point, &part);
    const HTREEITEM handle = item ? item->handle : nullptr;
    if (button == WM_LBUTTONDOWN && part == TVHT_ONITEMBUTTON) {
        Open(handle, TVE_TOGGLE);
        return;
    }
    press_ = Press{.button = button, .point = point, .item = handle};
    SetCapture(window_);
    if (button == WM_RBUTTONDOWN) {
        Mark(menuItem_, handle);
    } else if (handle) {
        press_->asksForEdit = hadFocus && handle == selected_ && part == TVHT_ONITEMLABEL;
        Select(handle, TVC_BYMOUSE);
    }
}

/// The parent takes the capture when it goes along with the drag.
void TreeView::MovePointer(POINT point) {
    if (!press_ || !press_->item) return;
    if (std::abs(point.x - press_->point.x) < GetSystemMetrics(SM_CXDRAG) &&
        std::abs(point.y - press_->point.y) < GetSystemMetrics(SM_CYDRAG))
        return;
    const Press press = *std::exchange(press_, std::nullopt);
    NotifyOfItem(press.button == WM_LBUTTONDOWN ? TVN_BEGINDRAG : TVN_BEGINRDRAG, 0, nullptr, press.item, press.point);
    if (GetCapture() == window_) ReleaseCapture();
}

bool TreeView::ReleaseButton(UINT button) {
    if (!press_ || press_->button != button) return true;
    const Press press = *std::exchange(press_, std::nullopt);
    if (button == WM_RBUTTONDOWN) {
        // The mark stays while the menu is open.
        const HTREEITEM marked = std::exchange(menuItem_, nullptr);
        ReleaseCapture();
        menuItem_ = marked;
        const bool isDone = NotifyParent(window_, NM_RCLICK) != 0;
        if (IsWindow(window_)) Mark(menuItem_, nullptr);
        return isDone;
    }
    ReleaseCapture();
    if (press.asksForEdit && Style() & TVS_EDITLABELS && HasFocus())
        StartLayerTimer(*FindWindowRecord(window_), EditAfterClick, GetDoubleClickTime());
    return true;
}

// ---- Keyboard

void TreeView::PressKey(int key, LPARAM keyData) {
    StopLayerTimer(*FindWindowRecord(window_), EditAfterClick);
    NMTVKEYDOWN notice{.wVKey = static_cast<WORD>(key), .flags = HIWORD(static_cast<UINT_PTR>(keyData))};
    NotifyParent(window_, TVN_KEYDOWN, notice.hdr);
    if (!IsWindow(window_)) return;

    const int last = static_cast<int>(Rows().size()) - 1, page = std::max(RowsInView() - 1, 1);
    const TreeItem* const item = items_.Find(selected_);
    const int row = item ? item->row : -1;
    switch (key) {
        case VK_UP:
            return GoTo(std::max(row - 1, 0));
        case VK_DOWN:
            return GoTo(std::min(row + 1, last));
        case VK_PRIOR:
            return GoTo(std::max(row - page, 0));
        case VK_NEXT:
            return GoTo(std::min(row + page, last));
        case VK_HOME:
            return GoTo(0);
        case VK_END:
            return GoTo(last);
        default:
            break;
    }
    if (!item) return;
    switch (key) {
        case VK_LEFT:
            if (item->isExpanded && item->first) return Open(selected_, TVE_COLLAPSE);
            [[fallthrough]];
        case VK_BACK:
            if (item->parent->handle) GoTo(item->parent->row);
            break;
        case VK_RIGHT:
            if (item->isExpanded && item->first) return GoTo(item->first->row);
            [[fallthrough]];
        case VK_ADD:
            return Open(selected_, TVE_EXPAND);
        case VK_SUBTRACT:
            return Open(selected_, TVE_COLLAPSE);
        case VK_MULTIPLY:
            return ExpandAll(selected_);
        default:
            break;
    }
}

void TreeView::GoTo(int row) {
    search_.End();
    if (row >= 0 && row < static_cast<int>(Rows().size()))
        Select(rows_[static_cast<std::size_t>(row)]->handle, TVC_BYKEYBOARD);
}

void TreeView::TypeCharacter(char32_t character) {
    const TreeItem* const item = items_.Find(selected_);
    const int count = static_cast<int>(Rows().size());
    const int found = search_.Type(character, item ? item->row : -1, count,
                                   [this](int row) { return rows_[static_cast<std::size_t>(row)]->text; });
    if (found >= 0) Select(rows_[static_cast<std::size_t>(found)]->handle, TVC_BYKEYBOARD);
}
