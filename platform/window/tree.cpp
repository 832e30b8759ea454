#include "platform/window/tree.h"

#include <algorithm>
#include <mutex>
#include <unordered_map>

#include "platform/base/text.h"
#include "platform/screen/pixels.h"
#include "platform/window/queue.h"

// The table of windows, and how they lie in and over each other.

namespace {

using WindowTable = std::unordered_map<HWND, std::unique_ptr<Window>>;

WindowTable& Table() {
    static WindowTable table;
    return table;
}

/// Records of destroyed windows that calls in progress may still hold.
std::vector<std::unique_ptr<Window>> retired;
int callsInProgress = 0;

HWND HandleOrNull(const Window* window) { return window ? window->handle : nullptr; }

HWND Relative(const Window& window, UINT relation) {
    if (relation == GW_OWNER) return HandleOrNull(window.owner);
    if (relation == GW_CHILD) return window.children.empty() ? nullptr : window.children.front()->handle;
    if (!window.parent) return nullptr;
    const std::vector<Window*>& siblings = window.parent->children;
    const std::size_t position = PositionOf(window);
    switch (relation) {
        case GW_HWNDFIRST:
            return siblings.front()->handle;
        case GW_HWNDLAST:
            return siblings.back()->handle;
        case GW_HWNDNEXT:
            return position + 1 < siblings.size() ? siblings[position + 1]->handle : nullptr;
        case GW_HWNDPREV:
            return position > 0 ? siblings[position - 1]->handle : nullptr;
        default:
            return nullptr;
    }
}

void CollectDescendants(const Window& window, std::vector<HWND>& out) {
    for (const Window* child : window.children) {
        out.push_back(child->handle);
        CollectDescendants(*child, out);
    }
}

BOOL EnumerateWindows(const std::vector<HWND>& windows, WNDENUMPROC callback, LPARAM data) {
    for (HWND window : windows)
        if (IsWindow(window) && !callback(window, data)) return FALSE;
    return TRUE;
}

}  // namespace

RecordsStay::RecordsStay() { ++callsInProgress; }

RecordsStay::~RecordsStay() {
    if (--callsInProgress == 0) retired.clear();
}

Lock& SharedLock() {
    static Lock lock;
    return lock;
}

Window& Desktop() {
    static Window& desktop = []() -> Window& {
        Window& window = AddWindowRecord();
        window.type = std::make_shared<WindowClass>();
        window.type->name = "#32769";
        window.procedure = DefWindowProc;
        window.style = WS_POPUP | WS_VISIBLE;
        return window;
    }();
    return desktop;
}

Window& AddWindowRecord() {
    static UINT_PTR lastHandle = 0x10000;
    auto record = std::make_unique<Window>();
    record->handle = reinterpret_cast<HWND>(lastHandle += 2);
    Window& window = *record;
    const std::lock_guard guard(SharedLock());
    Table().emplace(window.handle, std::move(record));
    return window;
}

void RetireWindowRecord(Window& window) {
    window.isDestroyed = true;
    const std::lock_guard guard(SharedLock());
    auto node = Table().extract(window.handle);
    if (!node.empty()) retired.push_back(std::move(node.mapped()));
    AbandonCallsTo(window.handle);
}

Window* FindWindowRecord(HWND handle) {
    // Only the window thread changes the table, so it may look without the lock.
    const auto found = Table().find(handle);
    return found == Table().end() ? nullptr : found->second.get();
}

bool IsWindowHandle(HWND handle) {
    const std::lock_guard guard(SharedLock());
    return Table().contains(handle);
}

Window& TopLevelOf(Window& window) {
    Window* top = &window;
    while (top->parent && !IsTopLevel(*top)) top = top->parent;
    return *top;
}

const Window& TopLevelOf(const Window& window) { return TopLevelOf(const_cast<Window&>(window)); }

bool IsWithin(const Window& window, const Window& ancestor) {
    for (const Window* step = &window; step; step = step->parent)
        if (step == &ancestor) return true;
    return false;
}

bool IsShown(const Window& window) {
    for (const Window* step = &window; step; step = step->parent)
        if (!step->IsVisible() || (step->style & WS_MINIMIZE && step != &window)) return false;
    return true;
}

bool IsUsable(const Window& window) {
    for (const Window* step = &window; step; step = step->parent)
        if (!step->IsEnabled()) return false;
    return true;
}

std::size_t PositionOf(const Window& window) {
    const std::vector<Window*>& siblings = window.parent->children;
    return static_cast<std::size_t>(std::ranges::find(siblings, &window) - siblings.begin());
}

void Link(Window& window, Window& parent, std::size_t position) {
    window.parent = &parent;
    parent.children.insert(parent.children.begin() + static_cast<std::ptrdiff_t>(position), &window);
}

void Unlink(Window& window) {
    if (!window.parent) return;
    std::erase(window.parent->children, &window);
    window.parent = nullptr;
}

POINT ClientOrigin(const Window& window) {
    POINT origin{};
    for (const Window* step = &window; step->parent; step = step->parent) {
        origin.x += step->client.left;
        origin.y += step->client.top;
    }
    return origin;
}

RECT FrameOnScreen(const Window& window) {
    if (!window.parent) return window.frame;
    const POINT origin = ClientOrigin(*window.parent);
    return Moved(window.frame, origin.x, origin.y);
}

RECT ClientOnScreen(const Window& window) {
    if (!window.parent) return window.client;
    const POINT origin = ClientOrigin(*window.parent);
    return Moved(window.client, origin.x, origin.y);
}

BOOL IsWindow(HWND window) { return IsWindowThread() ? FindWindowRecord(window) != nullptr : IsWindowHandle(window); }

HWND GetDesktopWindow() {
    return OnWindowThread([] { return Desktop().handle; });
}

HWND GetWindow(HWND window, UINT relation) {
    return WithWindow(window, [&](Window& record) { return Relative(record, relation); });
}

HWND GetTopWindow(HWND parent) { return GetWindow(parent ? parent : GetDesktopWindow(), GW_CHILD); }

HWND GetParent(HWND window) {
    return WithWindow(window, [](Window& record) -> HWND {
        if (!IsTopLevel(record)) return HandleOrNull(record.parent);
        return record.style & WS_POPUP ? HandleOrNull(record.owner) : nullptr;
    });
}

HWND GetAncestor(HWND window, UINT kind) {
    return WithWindow(window, [&](Window& record) {
        return kind == GA_PARENT ? HandleOrNull(record.parent) : TopLevelOf(record).handle;
    });
}

BOOL IsChild(HWND parent, HWND window) {
    return WithWindow(window, [&](Window& record) -> BOOL {
        const Window* ancestor = FindWindowRecord(parent);
        return ancestor && ancestor != &record && IsWithin(record, *ancestor);
    });
}

BOOL EnumChildWindows(HWND parent, WNDENUMPROC callback, LPARAM data) {
    return OnWindowThread([&] {
        std::vector<HWND> windows;
        const Window* record = parent ? FindWindowRecord(parent) : &Desktop();
        if (record) CollectDescendants(*record, windows);
        return EnumerateWindows(windows, callback, data);
    });
}

HWND FindWindow(LPCSTR className, LPCSTR title) {
    return OnWindowThread([&]() -> HWND {
        for (const Window* window : Desktop().children) {
            if (className && !EqualNoCase(window->type->name, className)) continue;
            if (!title || window->text == title) return window->handle;
        }
        return nullptr;
    });
}

HWND GetLastActivePopup(HWND owner) {
    return WithWindow(owner, [](Window& record) {
        const Window* popup = FindWindowRecord(record.lastActivePopup);
        return popup && popup->IsVisible() ? popup->handle : record.handle;
    });
}
