#include <algorithm>
#include <cstring>

#include "kernel/ui/explorer/explorer.h"
#include "platform/base/text.h"

// The state of an explorer window: how it takes it on and gives it back, and the form in which hosts store it.

namespace {

constexpr int WidthOfNewColumn = 100;
constexpr DWORD UsualPreviewDelay = 1000;

// Where the stored form has its numbers, of 32 and 16 bits.
constexpr std::size_t ViewsAt = 24, DirectionsAt = 312, SortColumnAt = 344, WidthsAt = 348, PathAt = 380;
constexpr std::size_t BytesOfView = 36;
constexpr LONG WidestColumn = 4000;

template <typename Number>
void Put(std::vector<BYTE>& bytes, std::size_t at, Number value) {
    std::memcpy(bytes.data() + at, &value, sizeof value);
}

template <typename Number>
Number Get(const BYTE* bytes, std::size_t at) {
    Number value;
    std::memcpy(&value, bytes + at, sizeof value);
    return value;
}

ExplorerView ViewOf(DWORD flags, bool allowsLargeIcons) {
    if (flags & EXPSTATE_DETAILS) return ExplorerView::Details;
    return allowsLargeIcons && flags & EXPSTATE_LARGEICONS && !(flags & EXPSTATE_LIST) ? ExplorerView::LargeIcons
                                                                                       : ExplorerView::List;
}

}  // namespace

// ---- The window

/// The old storage stays when the new one can't be shown.
bool Explorer::Attach(_initexpwindow& state) {
    if (!state.storage) return false;
    const ComPtr<IExpStorage> next(state.storage);
    HIMAGELIST small = nullptr, large = nullptr;
    _EXPMSG images{.code = EXPMSG_GETIMAGES,
                   .hwnd = window,
                   .value = reinterpret_cast<LONG_PTR>(&small),
                   .flag = reinterpret_cast<DWORD_PTR>(&large)};
    next->HandleMessage(&images);
    if (!small || (HasStyle(QVEXPS_LARGEICONS) && !large)) return false;

    if (storage) tree.Forget();
    storage = next;
    smallImages = small;
    largeImages = large;
    hasTopBand = AskValue(EXPMSG_HASADDRESSES) & 1;
    if (!hasTopBand) state.flags = (state.flags & ~EXPSTATE_REGIONS) | EXPSTATE_TREE;
    _EXPMSG moves{.code = EXPMSG_ALWAYSMOVES}, judges{.code = EXPMSG_JUDGESDRAGS};
    alwaysMoves = Ask(moves) >= 0 ? moves.value & 1 : HasStyle(QVEXPS_ALWAYSMOVES);
    judgesDrags = Ask(judges) >= 0 && judges.value & 1;

    isFiltering = state.flags & EXPSTATE_FILTER;
    previewsItself = state.flags & EXPSTATE_PREVIEW;
    showsCaption = state.flags & EXPSTATE_CAPTION;
    view = ViewOf(state.flags, HasStyle(QVEXPS_LARGEICONS));
    columnView = -1;
    std::ranges::copy(state.views, views);
    for (EXPVIEW& each : views) {
        std::ranges::replace(each.widths, SHORT{0}, SHORT{WidthOfNewColumn});
        if (!each.sortKey) each.sortKey = 1;
    }
    measures.treeBar = {std::max<int>(state.treeWidth, 0), (state.flags & EXPSTATE_TREE) != 0};
    measures.regionBar = {std::max<int>(state.regionTop, 0), AllowsRegions() && state.flags & EXPSTATE_REGIONS};
    previewDelay = state.previewDelay ? state.previewDelay : UsualPreviewDelay;
    if (state.patterns != patterns.get()) patterns.reset(state.patterns);
    filterData = state.filterData;
    filter = state.filter;
    return true;
}

void Explorer::ShowPanes(const _initexpwindow& state) {
    address.Show();
    toolbar.Show();
    tree.Show();
    list.SetImages();
    list.SetViewStyle();
    regions.Show(state);
    ShowWindow(PaneWindow(PaneCaption), AllowsRegions() && showsCaption ? SW_SHOW : SW_HIDE);
    LayOut();
}

void Explorer::OpenFirst(const _initexpwindow& state) {
    focusPane_ = static_cast<int>(state.focusPane);
    pendingPath_.assign(state.path, strnlen(state.path, sizeof state.path));
    if (!pendingPath_.empty() && !HasStyle(QVEXPS_BROWSEATONCE)) {
        browse.Start(pendingPath_);
        if (browse.IsRunning()) return;
    }
    tree.ListRoot();
    if (!pendingPath_.empty()) tree.GoTo(pendingPath_, true, true);
    EndOpening();
}

void Explorer::EndOpening() {
    EnableWindow(window, TRUE);
    if (!tree.Selected()) tree.SelectFirst();
    lastPane_ =
        focusPane_ >= PaneToolbar && focusPane_ <= PaneRegions ? static_cast<ExplorerPane>(focusPane_) : PaneNone;
    if (GetFocus() == window) SendMessage(window, WM_SETFOCUS, 0, 0);
    UpdateToolbarLater();
}

void Explorer::GetState(_initexpwindow& state) {
    list.ReadColumns();
    state = {};
    const std::pair<bool, DWORD> flags[] = {{isFiltering, EXPSTATE_FILTER},
                                            {previewsItself, EXPSTATE_PREVIEW},
                                            {measures.treeBar.isShown, EXPSTATE_TREE},
                                            {measures.regionBar.isShown, EXPSTATE_REGIONS},
                                            {showsCaption, EXPSTATE_CAPTION},
                                            {view == ExplorerView::Details, EXPSTATE_DETAILS},
                                            {view == ExplorerView::List, EXPSTATE_LIST},
                                            {view == ExplorerView::LargeIcons, EXPSTATE_LARGEICONS}};
    for (const auto& [isSet, flag] : flags)
        if (isSet) state.flags |= flag;
    state.storage = storage.Get();
    state.focusPane = lastPane_;
    state.treeWidth = measures.treeBar.wanted;
    state.regionTop = measures.regionBar.wanted;
    state.previewDelay = previewDelay;
    std::ranges::copy(views, state.views);
    state.patterns = patterns.get();
    if (AllowsRegions()) regions.GetState(&state);
    const std::shared_ptr<Folder> selected = tree.Selected();
    const std::string path = browse.IsRunning() ? pendingPath_ : selected ? selected->TreePath() : "";
    lstrcpyn(state.path, path.c_str(), sizeof state.path);
}

void Explorer::SetState(_initexpwindow state) {
    if (IsFrozen() || !Attach(state)) return;
    ShowPanes(state);
    OpenFirst(state);
}

// ---- The stored form

std::vector<BYTE> ExplorerState_Pack(const _initexpwindow& state) {
    std::vector<BYTE> bytes(EXPLORER_STOREDBYTES);
    Put(bytes, 0, state.flags);
    Put(bytes, 8, state.focusPane);
    Put(bytes, 12, state.treeWidth);
    Put(bytes, 16, state.regionTop);
    Put(bytes, 20, state.previewDelay);
    for (std::size_t view = 0; view < EXPLORER_VIEWS; ++view) {
        const std::size_t at = ViewsAt + view * BytesOfView;
        std::memcpy(bytes.data() + at, state.views[view].widths, sizeof state.views[view].widths);
        Put(bytes, at + sizeof state.views[view].widths, state.views[view].sortKey);
    }
    std::memcpy(bytes.data() + DirectionsAt, state.regionDirections, sizeof state.regionDirections);
    Put(bytes, SortColumnAt, state.regionSortColumn);
    std::memcpy(bytes.data() + WidthsAt, state.regionWidths, sizeof state.regionWidths);
    std::memcpy(bytes.data() + PathAt, state.path, sizeof state.path);
    return bytes;
}

bool ExplorerState_Read(const void* data, std::size_t size, _initexpwindow* state) {
    if (size != EXPLORER_STOREDBYTES) return false;
    const BYTE* const bytes = static_cast<const BYTE*>(data);
    state->flags = Get<DWORD>(bytes, 0) & 0xFF;
    state->focusPane = Get<DWORD>(bytes, 8);
    state->treeWidth = std::clamp<LONG>(Get<LONG>(bytes, 12), 0, 0x7FFF);
    state->regionTop = std::clamp<LONG>(Get<LONG>(bytes, 16), 0, 0x7FFF);
    state->previewDelay = std::min<DWORD>(Get<DWORD>(bytes, 20), 60'000);
    for (std::size_t view = 0; view < EXPLORER_VIEWS; ++view) {
        EXPVIEW& read = state->views[view];
        const std::size_t at = ViewsAt + view * BytesOfView;
        std::memcpy(read.widths, bytes + at, sizeof read.widths);
        for (SHORT& width : read.widths)
            if (width < 0 || width > WidestColumn) width = 0;
        read.sortKey = Get<LONG>(bytes, at + sizeof read.widths);
        if (read.sortKey < -EXPLORER_COLUMNS || read.sortKey > EXPLORER_COLUMNS) read.sortKey = 0;
    }
    for (std::size_t i = 0; i < std::size(state->regionDirections); ++i)
        state->regionDirections[i] = std::clamp<LONG>(Get<LONG>(bytes, DirectionsAt + i * 4), -1, 1);
    state->regionSortColumn = std::clamp<LONG>(Get<LONG>(bytes, SortColumnAt), 0, 4);
    for (std::size_t i = 0; i < std::size(state->regionWidths); ++i) {
        const LONG width = Get<LONG>(bytes, WidthsAt + i * 4);
        state->regionWidths[i] = width < 0 || width > WidestColumn ? 0 : width;
    }
    std::memcpy(state->path, bytes + PathAt, sizeof state->path);
    state->path[sizeof state->path - 1] = 0;
    return true;
}
