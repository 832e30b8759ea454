#include "app/shell/panes/toolbar_strip.h"

#include <algorithm>

#include "app/shell/frame/frame.h"

namespace {

constexpr POINT SmallestPane{16, 26};

/// The pane's kind can limit it: what floats in a large window may be a single row of buttons here.
SIZE SizeFor(const Pane& pane, SIZE room) {
    MINMAXINFO limits{.ptMinTrackSize = SmallestPane,
                      .ptMaxTrackSize = {std::max(room.cx, SmallestPane.x), std::max(room.cy, SmallestPane.y)}};
    SendMessage(pane.window, WM_GETMINMAXINFO, 0, &limits);
    const auto within = [](LONG size, LONG least, LONG greatest) { return std::max(std::min(size, greatest), least); };
    return {within(pane.floatingSize.cx, limits.ptMinTrackSize.x, limits.ptMaxTrackSize.x),
            within(pane.floatingSize.cy, limits.ptMinTrackSize.y, limits.ptMaxTrackSize.y)};
}

RECT PlaceOf(const Pane& pane) {
    RECT place{};
    GetWindowRect(pane.window, &place);
    return place;
}

}  // namespace

std::vector<RECT> ToolbarStrip_LayOut(const std::vector<SIZE>& sizes, int width) {
    std::vector<RECT> places;
    RECT row{};  // what is taken of it
    for (const SIZE& size : sizes) {
        const bool startsRow = places.empty() || width - row.right < SmallestPane.x;
        if (startsRow) row = {0, row.bottom, 0, row.bottom + size.cy};
        const LONG right = std::max<LONG>(std::min<LONG>(row.right + size.cx, width), row.right);
        places.push_back({row.right, row.top, right, row.bottom});
        row.right = right;
    }
    return places;
}

void ToolbarStrip_Add(FrameState& frame, Pane& pane) {
    frame.toolbarPanes.push_back(&pane);
    Pane_LayoutToolbarStrip(&frame);
}

void ToolbarStrip_Remove(FrameState& frame, const Pane& pane) {
    if (std::erase(frame.toolbarPanes, &pane)) Pane_LayoutToolbarStrip(&frame);
}

void ToolbarStrip_Move(FrameState& frame, Pane& pane) {
    const RECT moved = PlaceOf(pane);
    std::erase(frame.toolbarPanes, &pane);
    const auto next = std::ranges::find_if(frame.toolbarPanes, [&](const Pane* other) {
        const RECT place = PlaceOf(*other);
        return place.top > moved.top || (place.top == moved.top && (place.left + place.right) / 2 > moved.left);
    });
    frame.toolbarPanes.insert(next, &pane);
    Pane_LayoutToolbarStrip(&frame);
}

std::vector<RECT> ToolbarStrip_Places(const FrameState& frame, SIZE room) {
    std::vector<SIZE> sizes;
    for (const Pane* const pane : frame.toolbarPanes) sizes.push_back(SizeFor(*pane, room));
    return ToolbarStrip_LayOut(sizes, room.cx);
}

void Pane_LayoutToolbarStrip(FrameState* frame) {
    Frame_Layout(frame, 0);
    Frame_Invalidate(frame);
}
