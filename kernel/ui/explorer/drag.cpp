#include "kernel/ui/explorer/drag.h"

#include <algorithm>
#include <utility>

#include "kernel/ui/explorer/explorer.h"
#include "kernel/ui/ui_cursors.h"

namespace {

constexpr UINT MoveCursor = 15, CopyCursor = 16, LineCursor = 12;

}  // namespace

ExplorerDrag::~ExplorerDrag() {
    if (image_) ImageList_Destroy(image_);
}

// ---- Beginning

void ExplorerDrag::Start(const DragStart& start) {
    if (isOn_ || explorer_.IsFrozen()) {
        if (start.image) ImageList_Destroy(start.image);
        return;
    }
    own_.reset(ExpList_Create());
    hosts_.reset(ExpList_Create());
    isReordering_ = false;
    for (const ItemPlace& place : start.items) {
        explorer_.AddRecord(own_.get(), place);
        explorer_.AddRecord(hosts_.get(), place);
        if (const _EXPITEM* const item = place.Item()) isReordering_ |= (item->flags & EXPF_REORDER) != 0;
    }
    const bool isFromList = start.from == explorer_.list.Window();
    isReordering_ &= isFromList && explorer_.view == ExplorerView::Details;
    flags_ = isFromList ? EXPDRAG_FROMLIST | EXPDRAG_OVERLIST : 0;
    isRight_ = start.isRight;
    isForHost_ = false;
    image_ = start.image;
    isOn_ = isInside_ = true;
    line_ = -1;

    explorer_.Offer(isRight_ ? QVEXPN_BEGINRDRAG : QVEXPN_BEGINDRAG, hosts_, {.x = start.start.x, .y = start.start.y},
                    start.from);
    if (!isOn_) return;
    oldCursor_ = GetCursor();
    cursor_ = 0;
    RECT frame{};
    GetWindowRect(explorer_.window, &frame);
    if (image_) {
        ImageList_BeginDrag(image_, 0, start.hotspot.x, start.hotspot.y);
        ImageList_DragEnter(explorer_.window, start.start.x - frame.left, start.start.y - frame.top);
    }
    SetCapture(explorer_.window);
    Move(start.start);
}

void ExplorerDrag::StartForHost(UniqueList records, HWND from, bool isRight, POINT start) {
    if (isOn_ || !records->count) return;
    const LRESULT cursor =
        explorer_.Notify(isRight ? QVEXPN_BEGINRDRAG : QVEXPN_BEGINDRAG,
                         {.x = start.x, .y = start.y, .data = reinterpret_cast<LONG_PTR>(records.get())}, from);
    if (!cursor || !IsWindow(explorer_.window)) return;
    hosts_ = std::move(records);
    isOn_ = isForHost_ = isInside_ = true;
    isReordering_ = false;
    isRight_ = isRight;
    oldCursor_ = GetCursor();
    cursor_ = 0;
    ShowCursor(static_cast<UINT>(cursor));
    SetCapture(explorer_.window);
}

// ---- What a drop would do

void ExplorerDrag::ReadKeys() {
    flags_ &= ~(EXPDRAG_SHIFT | EXPDRAG_CONTROL);
    if (GetKeyState(VK_SHIFT) < 0) flags_ |= EXPDRAG_SHIFT;
    if (GetKeyState(VK_CONTROL) < 0) flags_ |= EXPDRAG_CONTROL;
}

ExplorerDrag::Target ExplorerDrag::TargetAt(POINT screen) const {
    Target target;
    const HWND under = WindowFromPoint(screen);
    const auto isIn = [&](HWND pane) { return pane && (under == pane || IsChild(pane, under)); };
    if (isIn(explorer_.list.Window())) {
        target.pane = explorer_.list.Window();
        target.row = explorer_.list.RowAt(screen);
        target.item = explorer_.list.PlaceOf(target.row);
    } else if (isIn(explorer_.tree.Window())) {
        target.pane = explorer_.tree.Window();
        const std::shared_ptr<Folder> folder = explorer_.tree.FolderAt(screen);
        target.item = PlaceOf(folder);
        target.folder = folder ? folder->handle : nullptr;
    }
    return target;
}

/// A storage without an opinion takes everything, but nothing goes into itself.
bool ExplorerDrag::MayDrop(const ItemPlace& target, tQVLIST* records) {
    _EXPITEM* const item = target.Item();
    if (!item || !records) return false;
    const bool copies = flags_ & EXPDRAG_COPY;
    _EXPMSG message{.code = copies ? EXPMSG_MAYCOPY : EXPMSG_MAYMOVE,
                    .hwnd = explorer_.window,
                    .items = records,
                    .index = reinterpret_cast<LONG_PTR>(item)};
    if (explorer_.Ask(message) >= 0) return message.value != 0;
    const _EXPITEM* const still = target.Item();
    if (!still || copies || !still->IsContainer()) return still != nullptr;
    for (LONG i = 0; i < records->count; ++i)
        if (QvList_Item<_EXPSELITEM>(records, i)->data == still->data) return false;
    return true;
}

bool ExplorerDrag::Judge(const ItemPlace& target, tQVLIST* records) {
    flags_ &= ~(EXPDRAG_COPY | EXPDRAG_ALLOWED);
    if (explorer_.judgesDrags) {
        const std::string address = explorer_.AddressOf(target);
        EXPDRAG state{explorer_.tree.Window(), flags_, address.c_str()};
        _EXPMSG message{.code = EXPMSG_JUDGEDRAG,
                        .hwnd = explorer_.window,
                        .items = records,
                        .index = reinterpret_cast<LONG_PTR>(target.Item()),
                        .value = reinterpret_cast<LONG_PTR>(&state)};
        explorer_.Ask(message);
        flags_ |= state.flags & (EXPDRAG_COPY | EXPDRAG_ALLOWED);
    } else {
        if (flags_ & EXPDRAG_CONTROL && !explorer_.alwaysMoves) flags_ |= EXPDRAG_COPY;
        if (MayDrop(target, records)) flags_ |= EXPDRAG_ALLOWED;
    }
    return flags_ & EXPDRAG_ALLOWED;
}

UINT ExplorerDrag::CursorOver(const Target& target, tQVLIST* records) {
    flags_ = target.pane == explorer_.list.Window() ? flags_ | EXPDRAG_OVERLIST : flags_ & ~EXPDRAG_OVERLIST;
    const bool isAllowed = target.pane && Judge(target.item, records);
    ShowMark(isAllowed ? target : Target{});
    const bool copies = flags_ & EXPDRAG_COPY;
    if (isAllowed) return copies ? CopyCursor : MoveCursor;
    return copies && target.pane ? CopyCursor : static_cast<UINT>(IDC_NO);
}

// ---- What users see

void ExplorerDrag::ShowCursor(UINT cursor) {
    if (std::exchange(cursor_, cursor) != cursor) SetCursor(QvGetUICursor(cursor));
}

void ExplorerDrag::MarkRow(int row) {
    ListView_SetItemState(explorer_.list.Window(), -1, 0, LVIS_DROPHILITED);
    if (row >= 0) ListView_SetItemState(explorer_.list.Window(), row, LVIS_DROPHILITED, LVIS_DROPHILITED);
}

void ExplorerDrag::MarkFolder(HTREEITEM item) { TreeView_SelectDropTarget(explorer_.tree.Window(), item); }

void ExplorerDrag::ShowMark(const Target& target) {
    const int row = ListView_GetNextItem(explorer_.list.Window(), -1, LVNI_DROPHILITED);
    if (row != target.row) MarkRow(target.row);
    if (TreeView_GetDropHilight(explorer_.tree.Window()) != target.folder) MarkFolder(target.folder);
}

/// The line stands above the row under the pointer, or behind the last one.
int ExplorerDrag::LineAt(POINT screen, int* rowsBelow) const {
    const HWND list = explorer_.list.Window();
    const int count = ListView_GetItemCount(list);
    POINT point = screen;
    ScreenToClient(list, &point);
    int y = 0;
    *rowsBelow = 0;
    for (int row = 0; row < count; ++row) {
        RECT place{};
        ListView_GetItemRect(list, row, &place, LVIR_BOUNDS);
        y = place.bottom;
        if (point.y >= place.bottom) continue;
        *rowsBelow = count - row;
        return place.top;
    }
    return y;
}

/// Over rows that are painted by then, and without the picture that is dragged: both would take a part of the line with
/// them, and leave another.
void ExplorerDrag::DrawLine(int y) {
    constexpr int Thickness = 2;
    if (y == line_) return;
    const HWND list = explorer_.list.Window();
    RECT place{};
    GetClientRect(list, &place);
    ImageList_DragShowNolock(FALSE);
    place.top = std::exchange(line_, y);
    place.bottom = place.top + Thickness;
    if (place.top >= 0) InvalidateRect(list, &place, TRUE);
    UpdateWindow(list);
    if (y >= 0) {
        const HDC dc = GetDC(list);
        PatBlt(dc, 0, y, place.right, Thickness, DSTINVERT);
        ReleaseDC(list, dc);
    }
    ImageList_DragShowNolock(isInside_);
}

bool ExplorerDrag::IsOverWindow(POINT screen) const {
    const HWND under = WindowFromPoint(screen);
    return under == explorer_.window || IsChild(explorer_.window, under);
}

// ---- On the way

void ExplorerDrag::Move(POINT screen) {
    if (!isOn_) return;
    ReadKeys();
    RECT frame{};
    GetWindowRect(explorer_.window, &frame);
    const bool isInside = IsOverWindow(screen);
    if (image_) {
        if (isInside != isInside_) ImageList_DragShowNolock(isInside);
        ImageList_DragMove(screen.x - frame.left, screen.y - frame.top);
    }
    isInside_ = isInside;
    if (!isInside) {
        DrawLine(-1);
        ShowMark({});
        const LRESULT cursor =
            OfHost() ? explorer_.Notify(isRight_ ? QVEXPN_RDRAGOUT : QVEXPN_DRAGOUT,
                                        {.x = screen.x, .y = screen.y, .data = reinterpret_cast<LONG_PTR>(OfHost())})
                     : 0;
        ShowCursor(cursor ? static_cast<UINT>(cursor) : static_cast<UINT>(IDC_NO));
        return;
    }
    if (isForHost_) {
        ShowCursor(static_cast<UINT>(IDC_NO));
        return;
    }
    const Target target = TargetAt(screen);
    if (!isReordering_) {
        ShowCursor(CursorOver(target, own_.get()));
        return;
    }
    int rowsBelow = 0;
    const bool isOverList = target.pane == explorer_.list.Window();
    DrawLine(isOverList ? LineAt(screen, &rowsBelow) : -1);
    ShowCursor(isOverList ? LineCursor : static_cast<UINT>(IDC_NO));
}

void ExplorerDrag::LookAgain() {
    POINT pointer{};
    GetCursorPos(&pointer);
    Move(pointer);
}

void ExplorerDrag::PressOther(POINT screen) {
    if (isOn_)
        explorer_.Notify(QVEXPN_DRAGRCLICK,
                         {.x = screen.x, .y = screen.y, .data = reinterpret_cast<LONG_PTR>(OfHost())});
}

// ---- The end

void ExplorerDrag::End() {
    isOn_ = false;
    DrawLine(-1);
    if (image_) {
        ImageList_EndDrag();
        ImageList_Destroy(std::exchange(image_, nullptr));
    }
    ShowMark({});
    SetCursor(oldCursor_);
    if (GetCapture() == explorer_.window) ReleaseCapture();
}

void ExplorerDrag::Cancel() {
    if (!isOn_) return;
    End();
    own_.reset();
    POINT pointer{};
    GetCursorPos(&pointer);
    UniqueList records = std::move(hosts_);
    explorer_.Offer(isRight_ ? QVEXPN_RDRAGCANCEL : QVEXPN_DRAGCANCEL, records, {.x = pointer.x, .y = pointer.y});
}

void ExplorerDrag::Reorder(POINT screen) {
    int rowsBelow = 0;
    LineAt(screen, &rowsBelow);
    _EXPMSG message{.code = EXPMSG_REORDER, .items = own_.get(), .index = rowsBelow};
    if (explorer_.Ask(message) == 0 && message.value) explorer_.tree.Refresh();
}

void ExplorerDrag::DropOn(const Target& target, tQVLIST* records, bool isInside, DWORD_PTR flag) {
    ItemPlace place = target.item;
    if (!Judge(place, records) || !MayDrop(place, records)) {
        // What is copied may also go beside the row under the pointer.
        const ItemPlace shown = PlaceOf(explorer_.list.Shown());
        if (target.pane != explorer_.list.Window() || !(flags_ & EXPDRAG_COPY) || !MayDrop(shown, records)) return;
        place = shown;
    }
    if (!place.Item()) return;
    std::string address = explorer_.AddressOf(place);
    if (address.empty()) return;
    address.resize(EXPLORER_PATHROOM);
    DWORD code = flags_ & EXPDRAG_COPY ? EXPMSG_COPY : EXPMSG_MOVE;
    if (!isInside && explorer_.HasStyle(QVEXPS_HOSTCHOOSES)) {
        POINT pointer{};
        GetCursorPos(&pointer);
        _EXPNOTIFY question{.x = pointer.x, .y = pointer.y};
        question.code = QVEXPN_DROPOPERATION;
        explorer_.Tell(question);
        code = question.code;
    }
    const _EXPITEM* const item = place.Item();
    if (!item) return;
    _EXPMSG message{.code = code,
                    .hwnd = explorer_.window,
                    .items = records,
                    .value = reinterpret_cast<LONG_PTR>(item->data),
                    .text2 = address.data(),
                    .flag = flag};
    if (!isInside || !isRight_) explorer_.Ask(message);
    explorer_.tree.Refresh();
}

void ExplorerDrag::Release(POINT screen, bool isRight) {
    if (!isOn_ || isRight != isRight_) return;
    const Target target = TargetAt(screen);
    const bool isInside = target.pane && !isForHost_;
    End();
    UniqueList records = std::move(hosts_), own = std::move(own_);
    explorer_.Offer(isRight_ ? QVEXPN_RDROPOUT : QVEXPN_DROPOUT, records, {.x = screen.x, .y = screen.y});
    if (!isInside || !IsWindow(explorer_.window) || explorer_.IsFrozen()) return;
    if (isReordering_ && target.pane == explorer_.list.Window()) {
        own_ = std::move(own);
        Reorder(screen);
        own_.reset();
    } else if (!isReordering_) {
        DropOn(target, own.get(), true, 0);
    }
}

// ---- What the host drags

UINT ExplorerDrag::HearHost(tQVLIST* records, POINT client) {
    if (!records) {
        ShowMark({});
        cursor_ = static_cast<UINT>(IDC_NO);
        flags_ &= ~(EXPDRAG_COPY | EXPDRAG_ALLOWED);
        return 0;
    }
    if (explorer_.IsFrozen()) return static_cast<UINT>(IDC_NO);
    ReadKeys();
    ClientToScreen(explorer_.window, &client);
    return cursor_ = CursorOver(TargetAt(client), records);
}

void ExplorerDrag::DropFromHost(tQVLIST* records, POINT client, bool isExtended) {
    ShowMark({});
    if (!records || explorer_.IsFrozen()) return;
    ReadKeys();
    ClientToScreen(explorer_.window, &client);
    const Target target = TargetAt(client);
    if (target.pane) DropOn(target, records, false, isExtended);
    cursor_ = static_cast<UINT>(IDC_NO);
}
