#include <algorithm>

#include "platform/window/place.h"
#include "platform/window/top_level.h"
#include "platform/window/tree.h"

// Who lies over whom, and in whom.

namespace {

bool IsTopmost(const Window& window) { return IsTopLevel(window) && window.exStyle & WS_EX_TOPMOST; }

/// Where the window goes among the others: behind one of them, or to an end of its kind.
std::size_t PositionFor(const Window& window, const std::vector<Window*>& others, HWND after) {
    if (after == HWND_BOTTOM) return others.size();
    const auto found = std::ranges::find(others, after, &Window::handle);
    if (found != others.end()) return static_cast<std::size_t>(found - others.begin()) + 1;
    if (IsTopmost(window)) return 0;
    return static_cast<std::size_t>(std::ranges::find_if_not(others, [](Window* w) { return IsTopmost(*w); }) -
                                    others.begin());
}

void KeepPopupsAboveOwners(std::vector<Window*>& windows) {
    for (std::size_t i = 0; i < windows.size(); ++i) {
        const auto owner =
            std::find(windows.begin(), windows.begin() + static_cast<std::ptrdiff_t>(i), windows[i]->owner);
        if (owner == windows.begin() + static_cast<std::ptrdiff_t>(i)) continue;
        const auto popup = windows.begin() + static_cast<std::ptrdiff_t>(i);
        std::rotate(owner, popup, popup + 1);
        i = 0;
    }
}

}  // namespace

void MoveInOrder(Window& window, HWND after) {
    if (IsTopLevel(window) && after == HWND_TOPMOST) window.exStyle |= WS_EX_TOPMOST;
    if (IsTopLevel(window) && (after == HWND_NOTOPMOST || after == HWND_BOTTOM)) window.exStyle &= ~WS_EX_TOPMOST;
    std::vector<Window*>& siblings = window.parent->children;
    std::erase(siblings, &window);
    const std::size_t position = PositionFor(window, siblings, after);
    siblings.insert(siblings.begin() + static_cast<std::ptrdiff_t>(position), &window);
    if (IsTopLevel(window)) KeepPopupsAboveOwners(siblings);
}

void RaiseInOrder(Window& topLevel) { MoveInOrder(topLevel, HWND_TOP); }

BOOL BringWindowToTop(HWND window) { return SetWindowPos(window, HWND_TOP, 0, 0, 0, 0, SWP_NOSIZE | SWP_NOMOVE); }

HWND SetParent(HWND child, HWND parent) {
    return WithWindow(child, [&](Window& record) -> HWND {
        Window* next = parent ? FindWindowRecord(parent) : &Desktop();
        if (!next || IsWithin(*next, record)) return nullptr;
        Window* previous = record.parent;
        if (previous == next) return previous->handle;
        const bool wasVisible = record.IsVisible();
        if (wasVisible) ApplyPosition(record, {.flags = SWP_ONLYSTATE | SWP_HIDEWINDOW});
        if (IsTopLevel(record)) LeaveDesktop(record);
        Unlink(record);
        Link(record, *next, 0);
        record.owner = nullptr;
        if (wasVisible) ApplyPosition(record, {.flags = SWP_ONLYSTATE | SWP_SHOWWINDOW});
        return previous->handle;
    });
}
