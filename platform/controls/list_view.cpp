#include "platform/controls/list_view.h"

#include <algorithm>
#include <utility>

#include "platform/base/text.h"
#include "platform/controls/column_header.h"
#include "platform/controls/control.h"
#include "platform/controls/control_classes.h"
#include "platform/controls/control_record.h"
#include "platform/controls/edit.h"
#include "platform/controls/list_view_window.h"

// The list view's messages, its items and what its parent hears of them.

namespace {

const LVITEM& ItemOf(LPARAM lParam) { return *reinterpret_cast<const LVITEM*>(lParam); }

}  // namespace

WNDCLASS ListViewClass() {
    return {.style = CS_GLOBALCLASS | CS_DBLCLKS,
            .lpfnWndProc = ControlProcedure<ListView>,
            .cbWndExtra = sizeof(void*),
            .hCursor = LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW)),
            .lpszClassName = WC_LISTVIEW};
}

LRESULT ListView::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    const int index = static_cast<int>(wParam);
    switch (message) {
        case WM_DESTROY:
            edit_.Close(false);
            RemoveAll();
            return 0;
        case WM_NCDESTROY:
            if (!HasStyle(LVS_SHAREIMAGELISTS)) {
                ImageList_Destroy(images_);
                ImageList_Destroy(largeImages_);
            }
            break;
        case WM_SIZE:
            ForgetLayout();
            return 0;
        case WM_STYLECHANGED:
            UpdateHeader();
            ForgetLayout();
            return 0;
        case WM_ENABLE:
        case WM_SYSCOLORCHANGE:
            InvalidateRect(window_, nullptr, FALSE);
            return 0;
        case WM_SETREDRAW:
            DefWindowProc(window_, message, wParam, lParam);
            if (wParam) RedrawWindow(window_, nullptr, nullptr, RDW_INVALIDATE | RDW_FRAME | RDW_ALLCHILDREN);
            return 0;
        case WM_SETFONT:
            font_ = reinterpret_cast<HFONT>(wParam);
            for (const auto& item : items_) item->textWidth = -1;
            widestText_ = ownRowHeight_ = 0;
            if (header_) SendMessage(header_, WM_SETFONT, wParam, lParam);
            ForgetLayout();
            return 0;
        case WM_GETFONT:
            return reinterpret_cast<LRESULT>(font_);
        case WM_ERASEBKGND:
            return TRUE;
        case WM_PAINT:
            Paint();
            return 0;

        case WM_SETFOCUS:
        case WM_KILLFOCUS:
            InvalidateRect(window_, nullptr, FALSE);
            // An edit over one of the names is a part of the list.
            if (IsChild(window_, reinterpret_cast<HWND>(wParam))) return 0;
            if (message == WM_SETFOCUS && !focused_) SetState(0, LVIS_FOCUSED, LVIS_FOCUSED);
            Notify(message == WM_SETFOCUS ? NM_SETFOCUS : NM_KILLFOCUS);
            return 0;
        case WM_GETDLGCODE:
            return DLGC_WANTARROWS | DLGC_WANTCHARS |
                   (WantsKey(reinterpret_cast<const MSG*>(lParam)) ? DLGC_WANTMESSAGE : 0);
        case WM_KEYDOWN:
            PressKey(index, lParam);
            break;
        case WM_CHAR:
            TypeCharacter(static_cast<char32_t>(wParam));
            return 0;

        case WM_LBUTTONDOWN:
        case WM_RBUTTONDOWN:
            PressButton(message, wParam, PointFromLParam(lParam));
            return 0;
        case WM_RBUTTONDBLCLK:
            PressButton(WM_RBUTTONDOWN, wParam, PointFromLParam(lParam));
            return 0;
        case WM_LBUTTONDBLCLK:
            PressButton(WM_LBUTTONDOWN, wParam, PointFromLParam(lParam));
            ReleaseCapture();
            NotifyOfItem(NM_DBLCLK, HitTest(PointFromLParam(lParam)), PointFromLParam(lParam));
            return 0;
        case WM_MOUSEMOVE:
            MovePointer(wParam, PointFromLParam(lParam));
            return 0;
        case WM_LBUTTONUP:
        case WM_RBUTTONUP:
            if (ReleaseButton(message == WM_LBUTTONUP ? WM_LBUTTONDOWN : WM_RBUTTONDOWN, wParam,
                              PointFromLParam(lParam)))
                return 0;
            break;
        case WM_MBUTTONDOWN:
        case WM_MBUTTONUP:
            return PassMouseToParent(window_, message, wParam, lParam);
        case WM_CAPTURECHANGED:
            ForgetPress();
            return 0;
        case WM_MOUSEWHEEL:
            if (Layout().GreatestFirstLine() == 0) break;
            ScrollTo(layout_.firstLine - wheel_.Take(GET_Y_LPARAM(static_cast<LPARAM>(wParam))) *
                                             (View() == LVS_REPORT ? LinesPerNotch(layout_.wholeLines) : 1));
            return 0;
        case WM_HSCROLL:
        case WM_VSCROLL:
            ScrollByBar(message == WM_HSCROLL ? SB_HORZ : SB_VERT, LOWORD(wParam));
            return 0;
        case WM_NOTIFY:
            if (reinterpret_cast<const NMHDR*>(lParam)->hwndFrom == header_)
                HearHeader(*reinterpret_cast<const NMHDR*>(lParam));
            return 0;
        case WM_COMMAND:
            if (reinterpret_cast<HWND>(lParam) == edit_.Window() && HIWORD(wParam) == EN_CHANGE) edit_.FitToText();
            return 0;

        case LVM_GETIMAGELIST:
            return reinterpret_cast<LRESULT>(wParam == LVSIL_SMALL ? images_ : largeImages_);
        case LVM_SETIMAGELIST:
            ForgetLayout();
            return reinterpret_cast<LRESULT>(
                std::exchange(wParam == LVSIL_SMALL ? images_ : largeImages_, reinterpret_cast<HIMAGELIST>(lParam)));
        case LVM_GETITEMCOUNT:
            return Count();
        case LVM_GETITEM:
            return Get(*reinterpret_cast<LVITEM*>(lParam));
        case LVM_SETITEM:
            if (ItemOf(lParam).iSubItem > 0) {
                SetDetail(ItemOf(lParam).iItem, ItemOf(lParam).iSubItem, ItemOf(lParam).pszText);
                return Find(ItemOf(lParam).iItem) != nullptr;
            }
            Change(ItemOf(lParam).iItem, ItemOf(lParam));
            return Find(ItemOf(lParam).iItem) != nullptr;
        case LVM_INSERTITEM:
            return Insert(ItemOf(lParam));
        case LVM_DELETEITEM:
            return Remove(index);
        case LVM_DELETEALLITEMS:
            RemoveAll();
            return TRUE;
        case LVM_GETNEXTITEM:
            return FindNext(index, LOWORD(static_cast<UINT_PTR>(lParam)));
        case LVM_FINDITEM: {
            const auto& wanted = *reinterpret_cast<const LVFINDINFO*>(lParam);
            return wanted.flags & LVFI_PARAM ? FindValue(index, wanted.lParam) : -1;
        }
        case LVM_GETITEMRECT: {
            if (!Find(index)) return FALSE;
            RECT& rectangle = *reinterpret_cast<RECT*>(lParam);
            rectangle = PartOf(index, rectangle.left);
            return TRUE;
        }
        case LVM_GETSTRINGWIDTH:
            return WidthOfText(reinterpret_cast<LPCSTR>(lParam));
        case LVM_HITTEST: {
            auto& hit = *reinterpret_cast<LVHITTESTINFO*>(lParam);
            return hit.iItem = HitTest(hit.pt, &hit.flags);
        }
        case LVM_ENSUREVISIBLE:
            if (!Find(index)) return FALSE;
            Reveal(index);
            return TRUE;
        case LVM_REDRAWITEMS:
            for (int i = std::max(index, 0); i <= std::min<int>(static_cast<int>(lParam), Count() - 1); ++i) Redraw(i);
            return TRUE;
        case LVM_EDITLABEL:
            return reinterpret_cast<LRESULT>(EditLabel(index));
        case LVM_GETEDITCONTROL:
            return reinterpret_cast<LRESULT>(edit_.Window());
        case LVM_INSERTCOLUMN:
            return InsertColumn(index, *reinterpret_cast<const LVCOLUMN*>(lParam));
        case LVM_DELETECOLUMN:
            return RemoveColumn(index);
        case LVM_GETCOLUMNWIDTH:
            if (View() == LVS_LIST) return Layout().cell.cx;
            return Columns() && Columns()->Has(index) ? Columns()->At(index).width : 0;
        case LVM_SETCOLUMNWIDTH:
            return SetColumnWidth(index, static_cast<int>(lParam));
        case LVM_GETHEADER:
            return reinterpret_cast<LRESULT>(header_);
        case LVM_GETCOLUMNORDERARRAY:
            if (!Columns() || Columns()->Count() != index) return FALSE;
            std::ranges::copy(Columns()->Order(), reinterpret_cast<int*>(lParam));
            return TRUE;
        case LVM_SETCOLUMNORDERARRAY: {
            const auto* const order = reinterpret_cast<const int*>(lParam);
            if (index < 0 || !Columns() || !Columns()->SetOrder({order, order + index})) return FALSE;
            InvalidateRect(window_, nullptr, FALSE);
            return TRUE;
        }
        case LVM_SETEXTENDEDLISTVIEWSTYLE: {
            const DWORD before = extendedStyle_, mask = wParam ? static_cast<DWORD>(wParam) : ~0U;
            extendedStyle_ = (before & ~mask) | (static_cast<DWORD>(lParam) & mask);
            UpdateHeader();
            InvalidateRect(window_, nullptr, FALSE);
            return before;
        }
        case LVM_GETEXTENDEDLISTVIEWSTYLE:
            return extendedStyle_;
        case LVM_CREATEDRAGIMAGE:
            return reinterpret_cast<LRESULT>(CreateDragImage(index, reinterpret_cast<POINT*>(lParam)));
        case LVM_GETTOPINDEX:
            return Layout().firstLine * Layout().perLine;
        case LVM_GETCOUNTPERPAGE:
            return Layout().wholeLines * Layout().perLine;
        case LVM_SETITEMSTATE:
            if (index >= 0) {
                SetState(index, ItemOf(lParam).state, ItemOf(lParam).stateMask);
            } else {
                const LVITEM change = ItemOf(lParam);
                for (int i = 0; i < Count(); ++i) SetState(i, change.state, change.stateMask);
            }
            return TRUE;
        case LVM_GETITEMSTATE:
            return Find(index) ? Find(index)->state & static_cast<UINT>(lParam) : 0;
        case LVM_GETITEMTEXT: {
            const LVITEM& request = ItemOf(lParam);
            if (!request.pszText || request.cchTextMax <= 0) return 0;
            lstrcpyn(request.pszText, DetailOf(index, request.iSubItem).c_str(), request.cchTextMax);
            return lstrlen(request.pszText);
        }
        case LVM_SETITEMTEXT: {
            LVITEM change = ItemOf(lParam);
            if (change.iSubItem > 0) {
                SetDetail(index, change.iSubItem, change.pszText);
                return Find(index) != nullptr;
            }
            change.mask = LVIF_TEXT;
            Change(index, change);
            return Find(index) != nullptr;
        }
        case LVM_SETITEMCOUNT:
            items_.reserve(wParam);
            return TRUE;
        case LVM_SORTITEMS:
            Sort(reinterpret_cast<PFNLVCOMPARE>(lParam), static_cast<LPARAM>(wParam));
            return TRUE;
        case LVM_GETSELECTEDCOUNT:
            return selectedCount_;
        default:
            break;
    }
    return DefWindowProc(window_, message, wParam, lParam);
}

// ---- What the parent hears

LRESULT ListView::Notify(NMHDR& header, UINT code) const { return NotifyParent(window_, code, header); }

LRESULT ListView::Notify(UINT code) const { return NotifyParent(window_, code); }

LRESULT ListView::NotifyOfItem(UINT code, int index, POINT point) {
    const ListItem* const item = Find(index);
    NMLISTVIEW notification{.iItem = item ? index : -1, .ptAction = point, .lParam = item ? item->value : 0};
    return Notify(notification.hdr, code);
}

// ---- Items

int ListView::IndexOf(const ListItem* item) const {
    const auto found = std::ranges::find(items_, item, &std::unique_ptr<ListItem>::get);
    return found == items_.end() ? -1 : static_cast<int>(found - items_.begin());
}

int ListView::Insert(const LVITEM& description) {
    const int index = std::clamp(description.iItem, 0, Count());
    items_.insert(items_.begin() + index, std::make_unique<ListItem>());
    ListItem& item = *items_[static_cast<std::size_t>(index)];
    item.isTextAsked = description.mask & LVIF_TEXT && description.pszText == LPSTR_TEXTCALLBACK;
    if (description.mask & LVIF_TEXT && !item.isTextAsked && description.pszText) item.text = description.pszText;
    if (description.mask & LVIF_IMAGE) item.image = description.iImage;
    if (description.mask & LVIF_PARAM) item.value = description.lParam;
    ForgetLayout();
    if (description.mask & LVIF_STATE) SetState(index, description.state, description.stateMask);
    return index;
}

void ListView::Change(int index, const LVITEM& change) {
    ListItem* const item = Find(index);
    if (!item) return;
    const UINT changed = change.mask & (LVIF_TEXT | LVIF_IMAGE | LVIF_PARAM);
    if (changed & LVIF_TEXT) {
        item->isTextAsked = change.pszText == LPSTR_TEXTCALLBACK;
        item->text = item->isTextAsked || !change.pszText ? "" : change.pszText;
        item->textWidth = -1;
        ForgetLayout();
    }
    if (changed & LVIF_IMAGE) item->image = change.iImage;
    if (changed & LVIF_PARAM) item->value = change.lParam;
    Redraw(index);
    if (changed) {
        NMLISTVIEW notification{.iItem = index, .uChanged = changed, .lParam = item->value};
        Notify(notification.hdr, LVN_ITEMCHANGED);
    }
    if (change.mask & LVIF_STATE) SetState(index, change.state, change.stateMask);
}

bool ListView::Get(LVITEM& request) {
    if (!Find(request.iItem)) return false;
    if (request.mask & LVIF_TEXT && request.pszText && request.cchTextMax > 0)
        lstrcpyn(request.pszText, DetailOf(request.iItem, request.iSubItem).c_str(), request.cchTextMax);
    if (request.mask & LVIF_IMAGE) request.iImage = ImageOf(request.iItem);
    const ListItem* const item = Find(request.iItem);
    if (!item) return false;
    if (request.mask & LVIF_PARAM) request.lParam = item->value;
    if (request.mask & LVIF_STATE) request.state = item->state & request.stateMask;
    return true;
}

/// The focus moves on to the next item, so that the keyboard goes on where it was.
bool ListView::Remove(int index) {
    const ListItem* const item = Find(index);
    if (!item) return false;
    if (editedItem_ == item) edit_.Close(false);
    NotifyOfItem(LVN_DELETEITEM, index);
    if (Find(index) != item) index = IndexOf(item);  // the program may have changed the list meanwhile
    if (index < 0) return true;
    if (item->state & LVIS_SELECTED) --selectedCount_;
    if (anchor_ == item) anchor_ = nullptr;
    if (press_ && press_->item == item) press_->item = nullptr;
    const bool hadFocus = focused_ == item;
    if (hadFocus) focused_ = nullptr;
    items_.erase(items_.begin() + index);
    ForgetLayout();
    if (hadFocus) SetState(std::min(index, Count() - 1), LVIS_FOCUSED, LVIS_FOCUSED);
    return true;
}

void ListView::RemoveAll() {
    edit_.Close(false);
    const bool isTold = NotifyOfItem(LVN_DELETEALLITEMS, -1) != 0;
    for (int i = 0; !isTold && i < Count(); ++i) NotifyOfItem(LVN_DELETEITEM, i);
    focused_ = anchor_ = nullptr;
    if (press_) press_->item = nullptr;
    selectedCount_ = widestText_ = 0;
    layout_.firstLine = 0;
    items_.clear();
    ForgetLayout();
}

/// The program may read the items while it compares them, so they change places only when all is decided. Its answers
/// may contradict each other: merging stays within its halves all the same.
void ListView::Sort(PFNLVCOMPARE compare, LPARAM sort) {
    std::vector<std::size_t> order(items_.size()), merged(items_.size());
    for (std::size_t i = 0; i < order.size(); ++i) order[i] = i;
    const auto isBefore = [&](std::size_t a, std::size_t b) {
        return std::max(a, b) < items_.size() && compare(items_[a]->value, items_[b]->value, sort) < 0;
    };
    for (std::size_t half = 1; half < order.size(); half *= 2) {
        for (std::size_t start = 0; start < order.size(); start += 2 * half) {
            const auto first = order.begin() + static_cast<std::ptrdiff_t>(start);
            const auto middle = order.begin() + static_cast<std::ptrdiff_t>(std::min(start + half, order.size()));
            const auto last = order.begin() + static_cast<std::ptrdiff_t>(std::min(start + 2 * half, order.size()));
            std::merge(first, middle, middle, last, merged.begin() + static_cast<std::ptrdiff_t>(start), isBefore);
        }
        order.swap(merged);
    }
    if (order.size() != items_.size()) return;
    std::vector<std::unique_ptr<ListItem>> sorted;
    sorted.reserve(items_.capacity());
    for (const std::size_t from : order) sorted.push_back(std::move(items_[from]));
    items_ = std::move(sorted);
    ForgetLayout();
}

int ListView::FindNext(int start, UINT states) const {
    if (states & LVIS_FOCUSED) {
        const int focus = IndexOf(focused_);
        return focus > start && (focused_->state & states) == states ? focus : -1;
    }
    const auto first = items_.begin() + std::clamp(start + 1, 0, Count());
    const auto found =
        std::find_if(first, items_.end(), [&](const auto& item) { return (item->state & states) == states; });
    return found == items_.end() ? -1 : static_cast<int>(found - items_.begin());
}

int ListView::FindValue(int start, LPARAM value) const {
    const auto first = items_.begin() + std::clamp(start + 1, 0, Count());
    const auto found = std::find_if(first, items_.end(), [&](const auto& item) { return item->value == value; });
    return found == items_.end() ? -1 : static_cast<int>(found - items_.begin());
}

std::string ListView::TextOf(int index) {
    const ListItem* const item = Find(index);
    if (!item || !item->isTextAsked) return item ? item->text : "";
    char text[MAX_PATH]{};
    NMLVDISPINFO question{
        .item = {.mask = LVIF_TEXT, .iItem = index, .pszText = text, .cchTextMax = MAX_PATH, .lParam = item->value}};
    Notify(question.hdr, LVN_GETDISPINFO);
    return question.item.pszText ? question.item.pszText : "";
}

int ListView::ImageOf(int index) {
    const ListItem* const item = Find(index);
    if (!item || item->image != I_IMAGECALLBACK) return item ? item->image : I_IMAGENONE;
    NMLVDISPINFO question{.item = {.mask = LVIF_IMAGE, .iItem = index, .iImage = I_IMAGENONE, .lParam = item->value}};
    Notify(question.hdr, LVN_GETDISPINFO);
    return question.item.iImage;
}

// ---- Columns

std::shared_ptr<ColumnHeader> ListView::Columns() const { return header_ ? RecordOf<ColumnHeader>(header_) : nullptr; }

std::shared_ptr<ColumnHeader> ListView::Header() const { return View() == LVS_REPORT ? Columns() : nullptr; }

int ListView::InsertColumn(int place, const LVCOLUMN& description) {
    if (!header_) {
        header_ = CreateWindow(WC_HEADER, nullptr, WS_CHILD, 0, 0, 0, 0, window_, nullptr, nullptr, nullptr);
        if (!header_) return -1;
        SendMessage(header_, WM_SETFONT, reinterpret_cast<WPARAM>(font_), FALSE);
        UpdateHeader();
    }
    HeaderColumn column;
    if (description.mask & LVCF_TEXT && description.pszText) column.text = description.pszText;
    if (description.mask & LVCF_FMT) column.format = description.fmt;
    if (description.mask & LVCF_WIDTH) column.width = std::max(description.cx, 0);
    ForgetLayout();
    return Columns()->Insert(place, std::move(column));
}

bool ListView::RemoveColumn(int column) {
    if (!Columns() || !Columns()->Has(column)) return false;
    Columns()->Remove(column);
    for (const auto& item : items_)
        if (column > 0 && column <= std::ssize(item->details)) item->details.erase(item->details.begin() + column - 1);
    ForgetLayout();
    return true;
}

/// Of a list, the width of all its columns.
bool ListView::SetColumnWidth(int column, int width) {
    if (View() == LVS_LIST) {
        chosenColumnWidth_ = width;
        ForgetLayout();
        return true;
    }
    if (!Columns() || !Columns()->Has(column)) return false;
    if (width < 0) {
        constexpr int Around = 2 * DetailMargin;
        width = WidthOfText(Columns()->At(column).text) + Around;
        for (int i = 0; i < Count(); ++i) width = std::max(width, WidthOfText(DetailOf(i, column)) + Around);
        if (column == 0) width += IconSize().cx + DetailMargin;
    }
    Columns()->SetWidth(column, width);
    ForgetLayout();
    return true;
}

std::string ListView::DetailOf(int index, int column) {
    if (column <= 0) return TextOf(index);
    const ListItem* const item = Find(index);
    return item && column <= std::ssize(item->details) ? item->details[static_cast<std::size_t>(column) - 1] : "";
}

void ListView::SetDetail(int index, int column, LPCSTR text) {
    ListItem* const item = Find(index);
    if (!item || !Columns() || !Columns()->Has(column)) return;
    if (column > std::ssize(item->details)) item->details.resize(static_cast<std::size_t>(column));
    item->details[static_cast<std::size_t>(column) - 1] = text ? text : "";
    Redraw(index);
}

void ListView::HearHeader(const NMHDR& header) {
    const int column = reinterpret_cast<const NMHEADER&>(header).iItem;
    if (header.code == HDN_ITEMCHANGED) ForgetLayout();
    if (header.code == HDN_DIVIDERDBLCLICK) SetColumnWidth(column, LVSCW_AUTOSIZE);
    if (header.code != HDN_ITEMCLICK) return;
    NMLISTVIEW notice{.iItem = -1, .iSubItem = column};
    Notify(notice.hdr, LVN_COLUMNCLICK);
}

void ListView::UpdateHeader() {
    if (Columns()) Columns()->Allow(!HasStyle(LVS_NOSORTHEADER), (extendedStyle_ & LVS_EX_HEADERDRAGDROP) != 0);
}

// ---- Selection and focus

/// Tells of each item and each change. Only one item has the focus.
void ListView::SetState(int index, UINT state, UINT mask) {
    const ListItem* const wanted = Find(index);
    if (!wanted) return;
    if (state & mask & LVIS_SELECTED && HasStyle(LVS_SINGLESEL)) DeselectOutside(index, index);
    if (state & mask & LVIS_FOCUSED && focused_ && focused_ != wanted) SetState(IndexOf(focused_), 0, LVIS_FOCUSED);
    ListItem* const item = Find(index);
    if (!item || item != wanted) return;
    const UINT old = item->state, changed = (old ^ state) & mask;
    if (!changed) return;
    item->state = old ^ changed;
    if (changed & LVIS_SELECTED) selectedCount_ += item->state & LVIS_SELECTED ? 1 : -1;
    if (changed & LVIS_FOCUSED) focused_ = item->state & LVIS_FOCUSED ? item : nullptr;
    Redraw(index);
    NMLISTVIEW notification{
        .iItem = index, .uNewState = item->state, .uOldState = old, .uChanged = LVIF_STATE, .lParam = item->value};
    Notify(notification.hdr, LVN_ITEMCHANGED);
}

void ListView::DeselectOutside(int first, int last) {
    for (int i = 0; i < Count(); ++i)
        if (i < first || i > last) SetState(i, 0, LVIS_SELECTED);
}

void ListView::Choose(int index, bool withShift, bool withControl) {
    const ListItem* const item = Find(index);
    if (!item) return;
    if (HasStyle(LVS_SINGLESEL)) withShift = withControl = false;
    if (!withShift || !anchor_) anchor_ = item;
    if (withControl && !withShift) {
        SetState(index, LVIS_FOCUSED | (~item->state & LVIS_SELECTED), LVIS_FOCUSED | LVIS_SELECTED);
        return;
    }
    const auto [first, last] = std::minmax({IndexOf(anchor_), index});
    if (!withControl) DeselectOutside(first, last);
    SetState(index, LVIS_FOCUSED | LVIS_SELECTED, LVIS_FOCUSED | LVIS_SELECTED);
    for (int i = first; i <= last; ++i) SetState(i, LVIS_SELECTED, LVIS_SELECTED);
}

bool ListView::HasFocus() const {
    const HWND focus = GetFocus();
    return focus == window_ || IsChild(window_, focus);
}

// ---- In-place edit

HWND ListView::EditLabel(int index) {
    if (!HasStyle(LVS_EDITLABELS) || !Find(index)) return nullptr;
    edit_.Close(true);
    Reveal(index);
    const std::string text = TextOf(index);
    if (!edit_.Open(window_, PartOf(index, LVIR_LABEL), font_, text, [window = window_](const char* newText) {
            if (const auto list = RecordOf<ListView>(window)) list->EndEdit(newText);
        }))
        return nullptr;
    editedItem_ = Find(index);
    std::string shown = text;
    NMLVDISPINFO question{.item = {.mask = LVIF_TEXT | LVIF_PARAM,
                                   .iItem = index,
                                   .pszText = shown.data(),
                                   .cchTextMax = static_cast<int>(shown.size()) + 1,
                                   .lParam = editedItem_ ? editedItem_->value : 0}};
    if (Notify(question.hdr, LVN_BEGINLABELEDIT)) {
        editedItem_ = nullptr;
        edit_.Close(false);
        return nullptr;
    }
    Redraw(index);
    edit_.Show();
    return edit_.Window();
}

void ListView::EndEdit(const char* newText) {
    const ListItem* const item = std::exchange(editedItem_, nullptr);
    const int index = IndexOf(item);
    if (index < 0) return;
    Redraw(index);
    char text[MAX_PATH]{};
    if (newText) lstrcpyn(text, newText, sizeof text);
    NMLVDISPINFO result{.item = {.mask = newText ? LVIF_TEXT : 0,
                                 .iItem = index,
                                 .pszText = newText ? text : nullptr,
                                 .cchTextMax = sizeof text,
                                 .lParam = item->value}};
    if (!Notify(result.hdr, LVN_ENDLABELEDIT) || !newText) return;
    Change(IndexOf(item), {.mask = LVIF_TEXT, .pszText = result.item.pszText});
}
