#include "platform/window/scrolled_client.h"

#include <algorithm>
#include <utility>

#include "platform/window/input.h"
#include "platform/window/place.h"
#include "platform/window/scroll_bar.h"

namespace {

constexpr int Line = 24;    ///< as high as a control
constexpr int Notch = 72;   ///< of the wheel
constexpr int Margin = 40;  ///< above and below the control with the keyboard, where its heading may stand

bool isRoomNew = false;  ///< since the focus was last brought into view for it

bool HasHiddenPart(const Window& window) {
    const int inView = window.scrollBars[SB_VERT].page;  // 0 until the window has had another size than its first one
    return inView > 0 && window.leastHeight > inView;
}

void ScrollTo(Window& window, int position) {
    ScrollBarState& bar = window.scrollBars[SB_VERT];
    position = std::clamp(position, 0, GreatestScrollPosition(bar));
    if (std::exchange(bar.position, position) != position)
        ApplyPosition(window, {.flags = SWP_ONLYSTATE | SWP_FRAMECHANGED});
}

int PositionAfter(const ScrollBarState& bar, int code) {
    switch (code) {
        case SB_LINEUP:
            return bar.position - Line;
        case SB_LINEDOWN:
            return bar.position + Line;
        case SB_PAGEUP:
            return bar.position - bar.page;
        case SB_PAGEDOWN:
            return bar.position + bar.page;
        case SB_THUMBTRACK:
        case SB_THUMBPOSITION:
            return bar.trackPosition;
        default:
            return bar.position;
    }
}

}  // namespace

RECT ClientForRoom(Window& window, RECT room) {
    if (!window.leastHeight) return room;
    ScrollBarState& bar = window.scrollBars[SB_VERT];
    const int height = SizeOf(room).cy, least = window.leastHeight;
    bar.maximum = least - 1;
    bar.page = height;
    bar.position = std::clamp(bar.position, 0, std::max(least - height, 0));
    room.top -= bar.position;
    room.bottom = room.top + std::max(least, height);
    return room;
}

void ScrollClientByBar(Window& window, int code) {
    if (HasHiddenPart(window)) ScrollTo(window, PositionAfter(window.scrollBars[SB_VERT], code));
}

bool ScrollClientByWheel(Window& window, int delta) {
    if (!HasHiddenPart(window)) return false;
    ScrollTo(window, window.scrollBars[SB_VERT].position - delta * Notch / WHEEL_DELTA);
    return true;
}

void BringFocusIntoView() {
    const Window* const focus = FocusWindow();
    if (!focus || GetKeyState(VK_LBUTTON) < 0) return;  // it would slip away from under the pointer
    for (Window* around = focus->parent; around; around = around->parent) {
        if (!HasHiddenPart(*around)) continue;
        const ScrollBarState& bar = around->scrollBars[SB_VERT];
        const RECT place = FrameOnScreen(*focus);
        const int margin = std::clamp<int>((bar.page - SizeOf(place).cy) / 2, 0, Margin);
        const int start = ClientOrigin(*around).y;
        const int top = place.top - start - margin, bottom = place.bottom - start + margin;
        ScrollTo(*around, std::min(std::max(bar.position, bottom - bar.page), top));
    }
}

void NoteNewRoom() {
    isRoomNew = true;
    FollowNewRoom();
}

void FollowNewRoom() {
    if (!isRoomNew || GetKeyState(VK_LBUTTON) < 0) return;
    isRoomNew = false;
    BringFocusIntoView();
}

BOOL SetLeastHeight(HWND window, int height) {
    return WithWindow(window, [&](Window& record) -> BOOL {
        record.leastHeight = height;
        return ApplyPosition(record, {.flags = SWP_ONLYSTATE | SWP_FRAMECHANGED});
    });
}
