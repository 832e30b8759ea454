#include "platform/controls/tree_view.h"

#include <algorithm>
#include <utility>

#include "platform/base/text.h"
#include "platform/controls/control_classes.h"
#include "platform/controls/edit.h"
#include "platform/controls/tree_view_window.h"

// The tree view's messages, its items and what its parent hears of them.

WNDCLASS TreeViewClass() {
    return {.style = CS_GLOBALCLASS | CS_DBLCLKS,
            .lpfnWndProc = ControlProcedure<TreeView>,
            .cbWndExtra = sizeof(void*),
            .hCursor = LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW)),
            .lpszClassName = WC_TREEVIEW};
}

LRESULT TreeView::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    const auto handle = reinterpret_cast<HTREEITEM>(lParam);
    const POINT point = PointFromLParam(lParam);
    switch (message) {
        case WM_DESTROY:
            edit_.Close(false);
            return 0;
        case WM_SIZE:
        case WM_STYLECHANGED:
            ForgetLayout();
            return 0;
        case WM_SETREDRAW:
            DefWindowProc(window_, message, wParam, lParam);
            if (wParam) RedrawWindow(window_, nullptr, nullptr, RDW_INVALIDATE | RDW_FRAME | RDW_ALLCHILDREN);
            return 0;
        case WM_SETFONT:
            HandleByDefault(message, wParam, lParam);
            for (TreeItem* const item : items_.Rows()) item->textWidth = -1;
            ForgetLayout();
            return 0;
        case WM_PAINT:
            Paint();
            return 0;

        case WM_SETFOCUS:
        case WM_KILLFOCUS:
            Redraw();
            // An edit over one of the names is a part of the tree.
            if (IsChild(window_, reinterpret_cast<HWND>(wParam))) return 0;
            NotifyParent(window_, message == WM_SETFOCUS ? NM_SETFOCUS : NM_KILLFOCUS);
            return 0;
        case WM_GETDLGCODE: {
            // Esc ends a drag before it ends a dialog.
            const auto* const asked = reinterpret_cast<const MSG*>(lParam);
            const bool endsDrag = asked && asked->message == WM_KEYDOWN && asked->wParam == VK_ESCAPE && GetCapture();
            return DLGC_WANTARROWS | DLGC_WANTCHARS | (endsDrag ? DLGC_WANTMESSAGE : 0);
        }
        case WM_KEYDOWN:
            PressKey(static_cast<int>(wParam), lParam);
            break;
        case WM_CHAR:
            TypeCharacter(static_cast<char32_t>(wParam));
            return 0;

        case WM_LBUTTONDOWN:
        case WM_RBUTTONDOWN:
            PressButton(message, point);
            return 0;
        case WM_RBUTTONDBLCLK:
            PressButton(WM_RBUTTONDOWN, point);
            return 0;
        case WM_LBUTTONDBLCLK: {
            UINT part = 0;
            const TreeItem* const item = HitTest(point, &part);
            if (item) Open(item->handle, TVE_TOGGLE);
            return 0;
        }
        case WM_MOUSEMOVE:
            MovePointer(point);
            return 0;
        case WM_LBUTTONUP:
        case WM_RBUTTONUP:
            if (ReleaseButton(message == WM_LBUTTONUP ? WM_LBUTTONDOWN : WM_RBUTTONDOWN)) return 0;
            break;
        case WM_MBUTTONDOWN:
        case WM_MBUTTONUP:
            return PassMouseToParent(window_, message, wParam, lParam);
        case WM_CAPTURECHANGED:
            press_.reset();
            Mark(menuItem_, nullptr);
            return 0;
        case WM_MOUSEWHEEL:
            if (static_cast<int>(Rows().size()) <= RowsInView()) break;
            ScrollTo(firstRow_ - wheel_.Take(GET_Y_LPARAM(static_cast<LPARAM>(wParam))) * LinesPerNotch(RowsInView()));
            return 0;
        case WM_VSCROLL:
            Rows();
            ScrollTo(PositionAfterScroll(window_, SB_VERT, LOWORD(wParam)));
            return 0;
        case WM_HSCROLL: {
            constexpr int Step = 16;
            const int code = LOWORD(wParam);
            const bool isLine = code == SB_LINELEFT || code == SB_LINERIGHT;
            Rows();
            ScrollSidewaysTo(isLine ? scrolledX_ + (code == SB_LINELEFT ? -Step : Step)
                                    : PositionAfterScroll(window_, SB_HORZ, code));
            return 0;
        }
        case WM_COMMAND:
            if (reinterpret_cast<HWND>(lParam) == edit_.Window() && HIWORD(wParam) == EN_CHANGE) edit_.FitToText();
            return 0;

        case TVM_INSERTITEM:
            return reinterpret_cast<LRESULT>(Insert(*reinterpret_cast<const TVINSERTSTRUCT*>(lParam)));
        case TVM_DELETEITEM:
            if (!items_.FindParent(handle)) return FALSE;
            Remove(handle);
            return TRUE;
        case TVM_EXPAND:
            return Expand(handle, static_cast<UINT>(wParam));
        case TVM_GETITEMRECT: {
            HTREEITEM asked = nullptr;
            RECT& rectangle = *reinterpret_cast<RECT*>(lParam);
            std::memcpy(&asked, &rectangle, sizeof asked);
            Rows();
            const TreeItem* const item = items_.Find(asked);
            if (!item || item->row < 0) return FALSE;
            rectangle = wParam ? LabelOf(*item) : RowOf(*item);
            return TRUE;
        }
        case TVM_GETCOUNT:
            return items_.Count();
        case TVM_GETIMAGELIST:
            return reinterpret_cast<LRESULT>(images_);
        case TVM_SETIMAGELIST:
            ForgetLayout();
            return reinterpret_cast<LRESULT>(std::exchange(images_, reinterpret_cast<HIMAGELIST>(lParam)));
        case TVM_GETNEXTITEM:
            return reinterpret_cast<LRESULT>(Next(handle, static_cast<UINT>(wParam)));
        case TVM_SELECTITEM:
            if (handle && !items_.Find(handle)) return FALSE;
            if (wParam == TVGN_CARET) return Select(handle, TVC_UNKNOWN);
            if (wParam == TVGN_DROPHILITE) {
                Mark(dropTarget_, handle);
            } else if (wParam == TVGN_FIRSTVISIBLE && handle) {
                ExpandParents(handle);
                Rows();
                if (const TreeItem* const item = items_.Find(handle)) ScrollTo(item->row);
            }
            return TRUE;
        case TVM_GETITEM:
            return Get(*reinterpret_cast<TVITEM*>(lParam));
        case TVM_SETITEM: {
            const TVITEM& values = *reinterpret_cast<const TVITEM*>(lParam);
            TreeItem* const item = items_.Find(values.hItem);
            if (item) Set(*item, values);
            return item != nullptr;
        }
        case TVM_GETITEMSTATE: {
            const TreeItem* const item = items_.Find(reinterpret_cast<HTREEITEM>(wParam));
            return item ? StateOf(*item) & static_cast<UINT>(lParam) : 0;
        }
        case TVM_EDITLABEL:
            return reinterpret_cast<LRESULT>(EditLabel(handle));
        case TVM_GETEDITCONTROL:
            return reinterpret_cast<LRESULT>(edit_.Window());
        case TVM_ENDEDITLABELNOW:
            if (!edit_.Window()) return FALSE;
            edit_.Close(!wParam);
            return TRUE;
        case TVM_HITTEST: {
            auto& hit = *reinterpret_cast<TVHITTESTINFO*>(lParam);
            const TreeItem* const item = HitTest(hit.pt, &hit.flags);
            hit.hItem = item ? item->handle : nullptr;
            return reinterpret_cast<LRESULT>(hit.hItem);
        }
        case TVM_CREATEDRAGIMAGE:
            return reinterpret_cast<LRESULT>(CreateDragImage(handle));
        case TVM_ENSUREVISIBLE:
            Reveal(handle);
            return TRUE;
        case TVM_GETITEMHEIGHT:
            return RowHeight();
        default:
            break;
    }
    return HandleByDefault(message, wParam, lParam);
}

// ---- What the parent hears

TVITEM TreeView::Describe(HTREEITEM handle) const {
    const TreeItem* const item = items_.Find(handle);
    if (!item) return {};
    return {
        .mask = TVIF_HANDLE | TVIF_STATE | TVIF_PARAM, .hItem = handle, .state = StateOf(*item), .lParam = item->value};
}

LRESULT TreeView::NotifyOfItem(UINT code, UINT action, HTREEITEM before, HTREEITEM now, POINT point) const {
    NMTREEVIEW notice{.action = action, .itemOld = Describe(before), .itemNew = Describe(now), .ptDrag = point};
    return NotifyParent(window_, code, notice.hdr);
}

// ---- Items

HTREEITEM TreeView::Insert(const TVINSERTSTRUCT& description) {
    TreeItem* const parent = items_.FindParent(description.hParent);
    if (!parent) return nullptr;
    TreeItem* after = parent->last;
    if (description.hInsertAfter == TVI_FIRST)
        after = nullptr;
    else if (TreeItem* const sibling = items_.Find(description.hInsertAfter); sibling && sibling->parent == parent)
        after = sibling;
    TreeItem& item = items_.Insert(*parent, after);
    Set(item, description.item);
    ForgetLayout();
    return item.handle;
}

void TreeView::Set(TreeItem& item, const TVITEM& values) {
    if (values.mask & TVIF_TEXT) {
        item.text = values.pszText ? values.pszText : "";
        item.textWidth = -1;
        ForgetLayout();
    }
    if (values.mask & TVIF_IMAGE) item.image = values.iImage;
    if (values.mask & TVIF_SELECTEDIMAGE) item.selectedImage = values.iSelectedImage;
    if (values.mask & TVIF_PARAM) item.value = values.lParam;
    RedrawItem(item.handle);
}

bool TreeView::Get(TVITEM& request) {
    const TreeItem* const item = items_.Find(request.hItem);
    if (!item) return false;
    if (request.mask & TVIF_TEXT && request.pszText && request.cchTextMax > 0)
        lstrcpyn(request.pszText, item->text.c_str(), request.cchTextMax);
    if (request.mask & TVIF_IMAGE) request.iImage = item->image;
    if (request.mask & TVIF_SELECTEDIMAGE) request.iSelectedImage = item->selectedImage;
    if (request.mask & TVIF_PARAM) request.lParam = item->value;
    if (request.mask & TVIF_STATE) request.state = StateOf(*item);
    return true;
}

UINT TreeView::StateOf(const TreeItem& item) const {
    return (item.handle == selected_ ? TVIS_SELECTED : 0) | (item.handle == dropTarget_ ? TVIS_DROPHILITED : 0) |
           (item.isExpanded ? TVIS_EXPANDED : 0);
}

/// The selection moves on to a neighbour, so that the keyboard goes on where it was.
void TreeView::Remove(HTREEITEM handle) {
    if (const TreeItem* const edited = items_.Find(editedItem_); edited && edited->IsWithin(*items_.FindParent(handle)))
        edit_.Close(false);
    TreeItem* const item = items_.FindParent(handle);
    if (!item) return;
    const TreeItem* const selected = items_.Find(selected_);
    const bool losesSelection = selected && selected->IsWithin(*item);
    const TreeItem* const heir = item->next ? item->next : item->previous ? item->previous : item->parent;
    const HTREEITEM next = heir ? heir->handle : nullptr;
    const bool isAll = !item->parent;
    items_.Remove(*item);
    rows_.clear();
    ForgetLayout();
    if (!items_.Find(dropTarget_)) dropTarget_ = nullptr;
    if (!losesSelection) return;
    selected_ = nullptr;
    if (next)
        Select(next, TVC_UNKNOWN);
    else if (!isAll)
        NotifyOfItem(TVN_SELCHANGED, TVC_UNKNOWN, nullptr, nullptr);
}

HTREEITEM TreeView::Next(HTREEITEM handle, UINT relation) {
    const auto handleOf = [](const TreeItem* item) { return item ? item->handle : nullptr; };
    switch (relation) {
        case TVGN_ROOT:
            return handleOf(items_.Root().first);
        case TVGN_CARET:
            return selected_;
        case TVGN_DROPHILITE:
            return dropTarget_;
        case TVGN_FIRSTVISIBLE:
            return Rows().empty() ? nullptr : rows_[static_cast<std::size_t>(firstRow_)]->handle;
        default:
            break;
    }
    const TreeItem* const item = items_.FindParent(handle);
    if (!item) return nullptr;
    switch (relation) {
        case TVGN_NEXT:
            return handleOf(item->next);
        case TVGN_PREVIOUS:
            return handleOf(item->previous);
        case TVGN_PARENT:
            return handleOf(item->parent);
        case TVGN_CHILD:
            return handleOf(item->first);
        default:
            return nullptr;
    }
}

// ---- Selection and opening

bool TreeView::Select(HTREEITEM handle, UINT cause) {
    if (handle) Reveal(handle);
    if ((handle && !items_.Find(handle)) || handle == selected_) return handle == selected_;
    const HTREEITEM before = std::exchange(selected_, handle);
    if (before && handle) {
        RedrawItem(before);
        RedrawItem(handle);
    } else {
        Redraw();  // with nothing selected, the focus shows around the whole tree
    }
    NotifyOfItem(TVN_SELCHANGED, cause, before, handle);
    return true;
}

void TreeView::Mark(HTREEITEM& mark, HTREEITEM handle) {
    RedrawItem(std::exchange(mark, handle));
    RedrawItem(handle);
    RedrawItem(selected_);  // it steps back while another item is marked
}

/// The parent hears of it each time: it may only now make what is inside.
bool TreeView::Expand(HTREEITEM handle, UINT action) {
    TreeItem* const item = items_.Find(handle);
    if (!item || !item->first) return false;
    const bool opens = action == TVE_TOGGLE ? !item->isExpanded : action == TVE_EXPAND;
    if (item->isExpanded == opens) return false;
    item->isExpanded = opens;
    ForgetLayout();
    const TreeItem* const selected = items_.Find(selected_);
    if (!opens && selected && selected != item && selected->IsWithin(*item)) Select(handle, TVC_UNKNOWN);
    NotifyOfItem(TVN_ITEMEXPANDED, opens ? TVE_EXPAND : TVE_COLLAPSE, nullptr, handle);
    return true;
}

void TreeView::ExpandParents(HTREEITEM handle) {
    std::vector<HTREEITEM> parents;
    if (const TreeItem* item = items_.Find(handle))
        while ((item = item->parent) && item->handle) parents.push_back(item->handle);
    for (auto parent = parents.rbegin(); parent != parents.rend(); ++parent) Expand(*parent, TVE_EXPAND);
}

void TreeView::ExpandAll(HTREEITEM handle) {
    Expand(handle, TVE_EXPAND);
    std::vector<HTREEITEM> children;
    if (const TreeItem* const item = items_.Find(handle))
        for (const TreeItem* child = item->first; child; child = child->next) children.push_back(child->handle);
    for (const HTREEITEM child : children) ExpandAll(child);
}

void TreeView::Open(HTREEITEM handle, UINT action) {
    if (!Expand(handle, action) || !IsWindow(window_)) return;
    const TreeItem* const item = items_.Find(handle);
    if (!item || !item->isExpanded || !item->last) return;
    Reveal(item->last->handle);
    Reveal(handle);
}

// ---- In-place edit

HWND TreeView::EditLabel(HTREEITEM handle) {
    if (!(Style() & TVS_EDITLABELS) || !items_.Find(handle)) return nullptr;
    edit_.Close(true);
    Reveal(handle);
    const TreeItem* const item = items_.Find(handle);
    if (!item) return nullptr;
    std::string text = item->text;
    if (!edit_.Open(window_, LabelOf(*item), font_, text, [window = window_](const char* newText) {
            if (const auto tree = RecordOf<TreeView>(window)) tree->EndEdit(newText);
        }))
        return nullptr;
    editedItem_ = handle;
    NMTVDISPINFO question{.item = Describe(handle)};
    question.item.mask |= TVIF_TEXT;
    question.item.pszText = text.data();
    question.item.cchTextMax = static_cast<int>(text.size()) + 1;
    if (NotifyParent(window_, TVN_BEGINLABELEDIT, question.hdr)) {
        editedItem_ = nullptr;
        edit_.Close(false);
        return nullptr;
    }
    RedrawItem(handle);
    edit_.Show();
    return edit_.Window();
}

void TreeView::EndEdit(const char* newText) {
    const HTREEITEM handle = std::exchange(editedItem_, nullptr);
    if (!items_.Find(handle)) return;
    RedrawItem(handle);
    char text[MAX_PATH]{};
    if (newText) lstrcpyn(text, newText, sizeof text);
    NMTVDISPINFO result{.item = Describe(handle)};
    if (newText) result.item.mask |= TVIF_TEXT;
    result.item.pszText = newText ? text : nullptr;
    result.item.cchTextMax = sizeof text;
    if (!NotifyParent(window_, TVN_ENDLABELEDIT, result.hdr) || !newText) return;
    if (TreeItem* const item = items_.Find(handle)) Set(*item, {.mask = TVIF_TEXT, .pszText = result.item.pszText});
}
