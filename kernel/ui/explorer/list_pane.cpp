#include "kernel/ui/explorer/list_pane.h"

#include <algorithm>
#include <climits>
#include <set>
#include <utility>

#include "kernel/ui/explorer/explorer.h"
#include "kernel/ui/explorer/typed_path.h"
#include "kernel/ui/ui_cursors.h"
#include "platform/base/file.h"
#include "platform/base/text.h"
#include "platform/controls/header.h"
#include "platform/controls/styles.h"
#include "platform/shell/shell_link.h"

namespace {

constexpr char UsualColumns[] = "\rName";
constexpr POINT BesidePointer{-12, -12};  ///< where a dragged item hides no name of the folder under the pointer

std::vector<std::string> SplitFields(const std::string& text) {
    std::vector<std::string> fields;
    for (std::size_t start = 0; start <= text.size();) {
        const std::size_t end = std::min(text.find('\t', start), text.size());
        fields.push_back(text.substr(start, end - start));
        start = end + 1;
    }
    return fields;
}

struct SortOrder {
    IExpStorage* storage;
    const Folder* folder;
    LONG key;
};

int CompareItems(LPARAM a, LPARAM b, LPARAM sort) {
    const auto& order = *reinterpret_cast<const SortOrder*>(sort);
    _EXPMSG message{.code = EXPMSG_COMPARE,
                    .value = order.key,
                    .text1 = reinterpret_cast<char*>(order.folder->At(static_cast<LONG>(a))),
                    .text2 = reinterpret_cast<char*>(order.folder->At(static_cast<LONG>(b)))};
    return order.storage->HandleMessage(&message) == 0 ? static_cast<int>(message.value) : 0;
}

}  // namespace

POINT MenuCorner(HWND list) {
    RECT icon{};
    const int row = ListView_GetNextItem(list, -1, LVNI_FOCUSED | LVNI_SELECTED);
    if (row >= 0) ListView_GetItemRect(list, row, &icon, LVIR_ICON);
    POINT corner{icon.left, icon.top};
    ClientToScreen(list, &corner);
    return corner;
}

// ---- The control

void ExplorerList::Create() {
    DWORD style = WS_CHILD | WS_VISIBLE | WS_CLIPSIBLINGS | WS_CLIPCHILDREN | WS_TABSTOP | LVS_SHAREIMAGELISTS |
                  LVS_AUTOARRANGE | LVS_EDITLABELS;
    if (explorer_.HasStyle(QVEXPS_SINGLE)) style |= LVS_SINGLESEL | LVS_NOSORTHEADER;
    if (explorer_.hasTopBand) style |= LVS_SHOWSELALWAYS;
    if (explorer_.AskValue(EXPMSG_DRAWSITEMS)) style |= LVS_OWNERDRAWFIXED;
    window_ = CreateWindowEx(WS_EX_CLIENTEDGE, WC_LISTVIEW, nullptr, style, 0, 0, 0, 0, explorer_.window,
                             ChildId(PaneList), nullptr, nullptr);
    DWORD extended = explorer_.HasStyle(QVEXPS_COLUMNORDER) ? LVS_EX_HEADERDRAGDROP : 0;
    if (explorer_.AskValue(EXPMSG_SELECTSFULLROWS)) extended |= LVS_EX_FULLROWSELECT;
    ListView_SetExtendedListViewStyle(window_, extended);
    forwardsDrawing_ = explorer_.AskValue(EXPMSG_WANTSCUSTOMDRAW) & 1;
    SetViewStyle();
}

void ExplorerList::SetImages() const {
    ListView_SetImageList(window_, explorer_.smallImages, LVSIL_SMALL);
    if (explorer_.HasStyle(QVEXPS_LARGEICONS)) ListView_SetImageList(window_, explorer_.largeImages, LVSIL_NORMAL);
}

void ExplorerList::SetViewStyle() const {
    constexpr DWORD Styles[] = {LVS_LIST, LVS_REPORT, LVS_ICON};  // as the views are counted
    const LONG_PTR style = GetWindowLong(window_, GWL_STYLE) & ~LONG_PTR{LVS_TYPEMASK};
    SetWindowLong(window_, GWL_STYLE, style | Styles[static_cast<int>(explorer_.view)]);
}

// ---- Filling

void ExplorerList::Show(std::shared_ptr<Folder> folder) {
    const RedrawOff redraw(window_);
    shown_ = nullptr;
    ListView_DeleteAllItems(window_);
    // From both notices that this brings the host may go on to another folder. The first one comes before the rows go.
    if (shown_) folder = std::exchange(shown_, nullptr);
    folders_ = others_ = 0;
    explorer_.regions.Clear();
    TellOfSelection();
    if (shown_ || !folder || !folder->IsListed() || folder != explorer_.tree.Selected()) return;
    shown_ = std::move(folder);
    Fill();
}

void ExplorerList::Fill() {
    const std::shared_ptr<Folder> folder = shown_;
    if (explorer_.view == ExplorerView::Details) {
        std::string path = folder->TreePath();
        _EXPMSG message{.code = EXPMSG_GETCOLUMNS, .index = folder->View(), .text1 = path.data()};
        const bool isKnown = explorer_.Ask(message) == 0 && message.text2 && *message.text2;
        SetColumns(folder->View(), isKnown ? message.text2 : UsualColumns);
    }
    if (shown_ != folder) return;
    ListView_SetItemCount(window_, folder->Count());
    int row = 0;
    for (LONG position = 1; position <= folder->Count(); ++position) {
        const _EXPITEM& item = *folder->At(position);
        const bool isKept =
            item.IsContainer() || !explorer_.filter ||
            explorer_.filter(explorer_.patterns.get(), explorer_.filterData, explorer_.isFiltering, item.Key());
        if (isKept) InsertRow(row++, position);
    }
    if (explorer_.view == ExplorerView::Details) Sort();
}

void ExplorerList::InsertRow(int row, LONG position) {
    const _EXPITEM& item = *shown_->At(position);
    std::vector<std::string> fields = SplitFields(item.Text());
    const LVITEM entry{.mask = LVIF_TEXT | LVIF_IMAGE | LVIF_PARAM,
                       .iItem = row,
                       .pszText = fields[0].data(),
                       .iImage = item.image,
                       .lParam = position};
    ListView_InsertItem(window_, &entry);
    if (explorer_.view != ExplorerView::Details) return;
    const std::size_t columns = std::min<std::size_t>(fields.size(), EXPLORER_COLUMNS);
    for (std::size_t column = 1; column < columns; ++column)
        ListView_SetItemText(window_, row, static_cast<int>(column), fields[column].data());
}

/// Takes over what the user has done to the columns.
void ExplorerList::ReadColumns() {
    const HWND header = ListView_GetHeader(window_);
    const int count = header ? std::min(Header_GetItemCount(header), EXPLORER_COLUMNS) : 0;
    const bool hasColumns = (GetWindowLong(window_, GWL_STYLE) & LVS_TYPEMASK) == LVS_REPORT;
    if (explorer_.columnView < 0 || count == 0 || !hasColumns) return;
    for (int column = 0; column < count; ++column)
        explorer_.views[explorer_.columnView].widths[column] =
            static_cast<SHORT>(std::clamp(ListView_GetColumnWidth(window_, column), 1, SHRT_MAX));
    ListView_GetColumnOrderArray(window_, count, explorer_.columnOrders[explorer_.columnView]);
}

void ExplorerList::ApplyColumnOrder() const {
    const HWND header = ListView_GetHeader(window_);
    const int count = header ? Header_GetItemCount(header) : 0;
    if (explorer_.columnView < 0 || count == 0 || !explorer_.HasStyle(QVEXPS_COLUMNORDER)) return;
    // An order may have been made for more columns.
    std::vector<int> order;
    for (const int column : explorer_.columnOrders[explorer_.columnView])
        if (column >= 0 && column < count && std::ranges::find(order, column) == order.end()) order.push_back(column);
    if (static_cast<int>(order.size()) == count) ListView_SetColumnOrderArray(window_, count, order.data());
}

void ExplorerList::SetColumns(int view, const std::string& captions) {
    ReadColumns();
    while (ListView_DeleteColumn(window_, 0)) continue;
    std::vector<std::string> fields = SplitFields(captions);
    fields.resize(std::min<std::size_t>(fields.size(), EXPLORER_COLUMNS));
    for (std::size_t column = 0; column < fields.size(); ++column) {
        const bool isLeft = fields[column].starts_with('\r');
        const LVCOLUMN description{.mask = LVCF_FMT | LVCF_WIDTH | LVCF_TEXT | LVCF_SUBITEM,
                                   .fmt = isLeft ? LVCFMT_LEFT : LVCFMT_RIGHT,
                                   .cx = explorer_.views[view].widths[column],
                                   .pszText = fields[column].data() + isLeft,
                                   .iSubItem = static_cast<int>(column)};
        ListView_InsertColumn(window_, static_cast<int>(column), &description);
    }
    explorer_.columnView = view;
    ApplyColumnOrder();
}

void ExplorerList::Sort() {
    if (!shown_ || explorer_.columnView < 0 || explorer_.browse.IsAsking()) return;
    const SortOrder order{explorer_.storage.Get(), shown_.get(), explorer_.views[explorer_.columnView].sortKey};
    ListView_SortItems(window_, CompareItems, reinterpret_cast<LPARAM>(&order));
}

void ExplorerList::SortByColumn(int column) {
    if (explorer_.columnView < 0) return;
    LONG& key = explorer_.views[explorer_.columnView].sortKey;
    key = std::abs(key) == column + 1 ? -key : column + 1;
    Sort();
}

ExplorerList::View ExplorerList::RememberView() const {
    const int last = ListView_GetTopIndex(window_) + ListView_GetCountPerPage(window_) - 1;
    return {GetFocus() == window_, std::min(last, ListView_GetItemCount(window_) - 1)};
}

void ExplorerList::ReturnToView(const View& view) const {
    const int count = ListView_GetItemCount(window_);
    if (count == 0) return;
    if (view.hadFocus) FocusFirst();
    if (view.last >= 0) ListView_EnsureVisible(window_, std::min(view.last, count - 1), FALSE);
}

// ---- Items and rows

ItemPlace ExplorerList::PlaceOf(int row) const {
    LVITEM request{.mask = LVIF_PARAM, .iItem = row};
    if (row < 0 || !shown_ || !ListView_GetItem(window_, &request)) return {};
    return {shown_, static_cast<LONG>(request.lParam)};
}

int ExplorerList::RowOf(LONG position) const {
    const LVFINDINFO wanted{.flags = LVFI_PARAM, .lParam = position};
    return ListView_FindItem(window_, -1, &wanted);
}

int ExplorerList::RowAt(POINT screen) const {
    LVHITTESTINFO hit{.pt = screen};
    ScreenToClient(window_, &hit.pt);
    return ListView_HitTest(window_, &hit);
}

std::vector<ItemPlace> ExplorerList::Selected() const {
    std::vector<ItemPlace> places;
    for (int row = -1; (row = ListView_GetNextItem(window_, row, LVNI_SELECTED)) >= 0;) places.push_back(PlaceOf(row));
    return places;
}

ItemPlace ExplorerList::SelectedOne() const {
    return SelectedCount() == 1 ? PlaceOf(ListView_GetNextItem(window_, -1, LVNI_SELECTED)) : ItemPlace{};
}

int ExplorerList::AddRecords(tQVLIST* records, bool focusedFirst, bool all) {
    const LONG first = records->count;
    int count = 0;
    for (int row = -1; (row = ListView_GetNextItem(window_, row, all ? LVNI_ALL : LVNI_SELECTED)) >= 0; ++count) {
        const bool isFocused = !all && ListView_GetItemState(window_, row, LVIS_FOCUSED);
        const LONG place = records->count;
        explorer_.AddRecord(records, PlaceOf(row), isFocused ? EXPSEL_FOCUSED : 0);
        if (isFocused && focusedFirst && records->count > place && place > first)
            QvList_MoveRange(records, place, first, 1);
    }
    return count;
}

void ExplorerList::SelectAll() const { ListView_SetItemState(window_, -1, LVIS_SELECTED, LVIS_SELECTED); }

void ExplorerList::FocusFirst() const {
    if (ListView_GetItemCount(window_)) ListView_SetItemState(window_, 0, LVIS_FOCUSED, LVIS_FOCUSED);
}

void ExplorerList::SelectPaths(tQVLIST* paths) const {
    std::set<std::string> wanted;
    for (LONG i = 0; i < paths->count; ++i) wanted.insert(FoldCase(QvList_Item<char>(paths, i)));
    int first = -1;
    for (int row = 0; row < ListView_GetItemCount(window_); ++row) {
        if (!wanted.contains(FoldCase(PlaceOf(row).TreePath()))) continue;
        ListView_SetItemState(window_, row, LVIS_SELECTED, LVIS_SELECTED);
        if (first < 0) first = row;
    }
    if (first >= 0) ListView_EnsureVisible(window_, first, FALSE);
}

// ---- The selection and the current item

void ExplorerList::TellOfSelection() {
    explorer_.UpdateToolbarLater();
    explorer_.Notify(QVEXPN_SELCHANGE, {.data = others_, .value = folders_});
}

void ExplorerList::CountSelection() {
    folders_ = others_ = 0;
    for (const ItemPlace& place : Selected())
        if (const _EXPITEM* const item = place.Item()) ++(item->IsContainer() ? folders_ : others_);
}

void ExplorerList::HearItem(const NMLISTVIEW& notice) {
    if (!(notice.uChanged & LVIF_STATE) || !((notice.uNewState ^ notice.uOldState) & LVIS_SELECTED) || !shown_) return;
    const bool isSelected = notice.uNewState & LVIS_SELECTED;
    const _EXPITEM* const item = shown_->At(static_cast<LONG>(notice.lParam));
    if (!item) return;
    (item->IsContainer() ? folders_ : others_) += isSelected ? 1 : -1;
    if (explorer_.drag.IsOn()) return;
    TellOfSelection();
    if (isSelected || SelectedCount() == 0) StopPreview();
    MakeCurrent(SelectedOne());
}

void ExplorerList::MakeCurrent(const ItemPlace& place) {
    const _EXPITEM* const item = place.Item();
    currentAddress_ = item && !item->IsContainer() ? explorer_.AddressOf(place) : "";
    if (currentAddress_.empty()) {
        explorer_.regions.Clear();
        return;
    }
    SchedulePreview();
    explorer_.regions.Fill();
}

void ExplorerList::SchedulePreview() {
    if (explorer_.previewsItself) PreviewSoon();
}

void ExplorerList::PreviewSoon() {
    if (isPreviewDue_) StopPreview();
    if (currentAddress_.empty()) return;
    isPreviewDue_ = true;
    SetTimer(explorer_.window, PaneList, explorer_.previewDelay, nullptr);
}

LRESULT ExplorerList::StopPreview() {
    if (!std::exchange(isPreviewDue_, false)) return explorer_.Notify(QVEXPN_STOPPREVIEW);
    KillTimer(explorer_.window, PaneList);
    return TRUE;
}

void ExplorerList::PreviewNow() {
    const std::string address = currentAddress_;
    if (!address.empty()) explorer_.Notify(QVEXPN_PREVIEW, {.data = reinterpret_cast<LONG_PTR>(address.c_str())});
}

void ExplorerList::OnTimer() {
    isPreviewDue_ = false;
    KillTimer(explorer_.window, PaneList);
    PreviewNow();
}

// ---- Changing

void ExplorerList::AddNewItem(LONG position) {
    const int row = ListView_GetItemCount(window_);
    InsertRow(row, position);
    ListView_EnsureVisible(window_, row, FALSE);
    SetFocus(window_);
    ListView_SetItemState(window_, -1, 0, LVIS_SELECTED);
    ListView_SetItemState(window_, row, LVIS_SELECTED | LVIS_FOCUSED, LVIS_SELECTED | LVIS_FOCUSED);
    ListView_EditLabel(window_, row);
}

void ExplorerList::StartRename() const {
    if (SelectedCount() == 0) return;
    SetFocus(window_);
    const UINT wanted = SelectedCount() == 1 ? LVNI_SELECTED : LVNI_FOCUSED;
    ListView_EditLabel(window_, ListView_GetNextItem(window_, -1, wanted));
}

/// The edit takes Esc for itself.
void ExplorerList::CancelEdit() const {
    if (const HWND edit = ListView_GetEditControl(window_)) SendMessage(edit, WM_KEYDOWN, VK_ESCAPE, 0);
}

void ExplorerList::ShowName(const ItemPlace& item) const {
    const int row = item.folder == shown_ ? RowOf(item.position) : -1;
    if (row < 0 || !item.Item()) return;
    std::string name = item.Item()->Name();
    ListView_SetItemText(window_, row, 0, name.data());
}

void ExplorerList::Delete() {
    if (SelectedCount() && explorer_.Delete(Selected())) explorer_.tree.Refresh();
}

// ---- Opening

void ExplorerList::Open() {
    ItemPlace folder;
    UniqueList files(ExpList_Create());
    for (const ItemPlace& place : Selected()) {
        const _EXPITEM* const item = place.Item();
        if (item && item->IsContainer())
            folder = place;
        else if (item)
            explorer_.AddRecord(files.get(), place);
    }
    if (files->count) {
        StopPreview();
        explorer_.Offer(QVEXPN_OPEN, files, {}, window_);
    } else if (folder.Item()) {
        explorer_.OpenFolder(folder);
    }
}

/// A shortcut leads to its target; one whose target is gone, to the folder that it lies in.
bool ExplorerList::GoToTarget() {
    if (!explorer_.HasStyle(QVEXPS_HOSTCHOOSES) || currentAddress_.empty()) return false;
    const std::optional<std::string> target = ReadShellLink(currentAddress_);
    if (!target) return false;
    const bool isThere = GetFileAttributes(target->c_str()) != INVALID_FILE_ATTRIBUTES;
    if (isThere && !IsFolder(*target)) return false;
    explorer_.GoToTyped(isThere ? *target : currentAddress_.substr(0, currentAddress_.rfind('\\') + 1));
    return true;
}

void ExplorerList::OpenRow(int row) {
    const ItemPlace place = PlaceOf(row);
    const _EXPITEM* const item = place.Item();
    if (!item || GoToTarget()) return;
    if (item->IsContainer()) {
        explorer_.OpenFolder(place);
        return;
    }
    UniqueList files(ExpList_Create());
    explorer_.AddRecord(files.get(), place);
    StopPreview();
    explorer_.Offer(QVEXPN_OPEN, files, {}, window_);
}

// ---- Dragging

/// Of several items only the outlines go along, as far as they are seen: what lies below stays readable.
HIMAGELIST ExplorerList::OutlineSelection(POINT* corner) const {
    struct Outline {
        RECT icon, label;
    };
    std::vector<Outline> outlines;
    RECT client{}, whole{};
    GetClientRect(window_, &client);
    for (int row = -1; (row = ListView_GetNextItem(window_, row, LVNI_SELECTED)) >= 0;) {
        Outline outline{};
        RECT place{};
        ListView_GetItemRect(window_, row, &outline.icon, LVIR_ICON);
        ListView_GetItemRect(window_, row, &outline.label, LVIR_LABEL);
        UnionRect(&place, &outline.icon, &outline.label);
        if (!IntersectRect(&place, &place, &client)) continue;
        UnionRect(&whole, &whole, &place);
        outlines.push_back(outline);
    }
    *corner = {whole.left, whole.top};
    if (outlines.empty()) return nullptr;

    constexpr COLORREF Line = RGB(64, 64, 64), Background = RGB(255, 255, 255);
    const SIZE size{whole.right - whole.left, whole.bottom - whole.top};
    const HDC screen = GetDC(window_), dc = CreateCompatibleDC(screen);
    const HBITMAP picture = CreateCompatibleBitmap(screen, size.cx, size.cy);
    const HGDIOBJ before = SelectObject(dc, picture);
    const HBRUSH line = CreateSolidBrush(Line), background = CreateSolidBrush(Background);
    const RECT all{0, 0, size.cx, size.cy};
    FillRect(dc, &all, background);
    for (Outline& outline : outlines) {
        OffsetRect(&outline.icon, -whole.left, -whole.top);
        OffsetRect(&outline.label, -whole.left, -whole.top);
        FrameRect(dc, &outline.icon, line);
        const LONG middle = (outline.label.top + outline.label.bottom) / 2;
        const RECT text{outline.label.left, middle, outline.label.right, middle + 1};
        FillRect(dc, &text, line);
    }
    SelectObject(dc, before);
    DeleteDC(dc);
    ReleaseDC(window_, screen);
    const HIMAGELIST images = ImageList_Create(size.cx, size.cy, ILC_COLOR24 | ILC_MASK, 1, 0);
    ImageList_AddMasked(images, picture, Background);
    for (const HGDIOBJ object :
         {static_cast<HGDIOBJ>(picture), static_cast<HGDIOBJ>(line), static_cast<HGDIOBJ>(background)})
        DeleteObject(object);
    return images;
}

void ExplorerList::StartDrag(const NMLISTVIEW& notice, bool isRight) {
    StopPreview();
    if (explorer_.IsFrozen() || !SelectedCount()) return;
    POINT screen = notice.ptAction;
    ClientToScreen(window_, &screen);
    if (!explorer_.HasStyle(QVEXPS_DRAGSITEMS)) {
        UniqueList records(ExpList_Create());
        AddRecords(records.get(), true, false);
        explorer_.Offer(isRight ? QVEXPN_BEGINRDRAGOUT : QVEXPN_BEGINDRAGOUT, records, {.x = screen.x, .y = screen.y},
                        window_);
        return;
    }
    POINT corner{}, hotspot = BesidePointer;
    HIMAGELIST picture = nullptr;
    if (SelectedCount() == 1) {
        picture = ListView_CreateDragImage(window_, notice.iItem, &corner);
    } else {
        picture = OutlineSelection(&corner);
        hotspot = {notice.ptAction.x - corner.x, notice.ptAction.y - corner.y};
    }
    explorer_.drag.Start({.items = Selected(),
                          .from = window_,
                          .isRight = isRight,
                          .start = screen,
                          .image = picture,
                          .hotspot = hotspot});
}

// ---- Notifications of the control

void ExplorerList::OpenMenu(POINT screen) {
    RECT place{};
    GetWindowRect(window_, &place);
    if (!PtInRect(&place, screen)) screen = {place.left, place.top};
    explorer_.Notify(QVEXPN_LISTCONTEXTMENU, {.x = screen.x, .y = screen.y});
}

LRESULT ExplorerList::HearKey(WORD key) {
    const bool isControl = GetKeyState(VK_CONTROL) < 0;
    switch (key) {
        case VK_SHIFT:
        case VK_CONTROL:
            explorer_.drag.LookAgain();
            return 0;
        case VK_ESCAPE:
            explorer_.CancelDrag();
            return 0;
        case VK_BACK:
            explorer_.GoUp();
            return 0;
        case VK_SPACE:
            if (explorer_.hasTopBand && !isControl && GetKeyState(VK_SHIFT) >= 0 && !StopPreview()) PreviewNow();
            return 0;
        case VK_DELETE:
            Delete();
            return 0;
        case 'A':
            if (isControl) SelectAll();
            return 0;
        case VK_APPS:
            OpenMenu(MenuCorner(window_));
            return 0;
        case VK_F2:
            StartRename();
            return 0;
        case VK_F5:
            explorer_.tree.Refresh();
            return 0;
        default:
            return 0;
    }
}

/// The storage may do something with a click. Without an answer of its own it is a selection like any other.
LRESULT ExplorerList::HearClick(const NMLISTVIEW& notice, LPARAM lParam) {
    const ItemPlace place = PlaceOf(notice.iItem);
    if (!place.Item()) return 0;
    SchedulePreview();
    _EXPMSG message{.code = EXPMSG_CLICK, .items = place.folder->Items(), .index = place.position, .value = lParam};
    if (explorer_.Ask(message) == 0 && message.value) explorer_.tree.Refresh();
    return 0;
}

LRESULT ExplorerList::DrawCustom(LPARAM lParam) {
    if (!forwardsDrawing_) return CDRF_DODEFAULT;
    auto& draw = reinterpret_cast<NMLVCUSTOMDRAW*>(lParam)->nmcd;
    const LPARAM position = draw.lItemlParam;
    if (draw.dwDrawStage & CDDS_ITEM && shown_)
        draw.lItemlParam = reinterpret_cast<LPARAM>(shown_->At(static_cast<LONG>(position)));
    const LRESULT answer = explorer_.Notify(QVEXPN_CUSTOMDRAW, {.data = lParam});
    draw.lItemlParam = position;
    return answer;
}

LRESULT ExplorerList::Hear(const NMHDR& header, LPARAM lParam) {
    const auto& notice = *reinterpret_cast<const NMLISTVIEW*>(lParam);
    switch (header.code) {
        case LVN_ITEMCHANGED:
            HearItem(notice);
            return 0;
        case LVN_DELETEALLITEMS:
            StopPreview();
            currentAddress_.clear();
            return TRUE;
        case LVN_COLUMNCLICK:
            SortByColumn(notice.iSubItem);
            return 0;
        case LVN_BEGINLABELEDIT: {
            StopPreview();
            const _EXPITEM* const item = PlaceOf(reinterpret_cast<const NMLVDISPINFO*>(lParam)->item.iItem).Item();
            return !item || item->flags & EXPF_NORENAME || explorer_.IsFrozen();
        }
        case LVN_ENDLABELEDIT: {
            const LVITEM& edited = reinterpret_cast<const NMLVDISPINFO*>(lParam)->item;
            if (edited.pszText) explorer_.Rename(PlaceOf(edited.iItem), std::string(edited.pszText));
            return FALSE;  // the name is in its place already, as the storage gave it
        }
        case LVN_BEGINDRAG:
        case LVN_BEGINRDRAG:
            StartDrag(notice, header.code == LVN_BEGINRDRAG);
            return 0;
        case LVN_KEYDOWN:
            return HearKey(reinterpret_cast<const NMLVKEYDOWN*>(lParam)->wVKey);
        case NM_RETURN:
            Open();
            return 0;
        case NM_CLICK:
            return HearClick(notice, lParam);
        case NM_DBLCLK:
            OpenRow(notice.iItem);
            return 0;
        case NM_RCLICK: {
            POINT pointer{};
            GetCursorPos(&pointer);
            OpenMenu(pointer);
            return TRUE;
        }
        case NM_SETFOCUS:
            if (!SelectedCount() && ListView_GetNextItem(window_, -1, LVNI_FOCUSED) < 0) FocusFirst();
            explorer_.HearFocus(PaneList, true);
            return 0;
        case NM_KILLFOCUS:
            StopPreview();
            explorer_.HearFocus(PaneList, false);
            return 0;
        case NM_CUSTOMDRAW:
            return DrawCustom(lParam);
        default:
            return 0;
    }
}
