#include <algorithm>
#include <cstdlib>
#include <utility>

#include "platform/base/clock.h"
#include "platform/screen/pixels.h"
#include "platform/window/input.h"
#include "platform/window/top_level.h"

// The mouse: who gets its messages, the capture, the cursor.

namespace {

using Kind = DesktopEvent::Kind;

constexpr int FingerReach = 12;  ///< a finger hardly meets the same point twice

/// A press that a second one may turn into a double click.
struct Press {
    HWND window = nullptr;
    int button = 0;
    int hit = 0;
    POINT point{};
    DWORD time = 0;
};

struct PointerWatch {
    HWND window = nullptr;
    int hit = 0;
    void (*function)(Window& window) = nullptr;

    bool operator==(const PointerWatch&) const = default;
};

struct PointerState {
    Window* capture = nullptr;
    HCURSOR cursor = nullptr;
    std::optional<RECT> clip;
    POINT drift{};  ///< from the desktop's pointer to ours, where the desktop doesn't let us move its own
    std::optional<Press> lastPress;
    std::optional<DWORD> clockGap;      ///< from the desktop's clock to ours, and the shortest delay so far
    std::optional<Press> spentPress;    ///< has chosen an entry of a popup that is gone
    int hit = HTNOWHERE;                ///< of the last message
    std::vector<PointerWatch> watches;  ///< a control and its tip, for example
};

PointerState pointer;

bool Contains(const Window& window, POINT screen) {
    const RECT frame = FrameOnScreen(window);
    if (!PtInRect(&frame, screen)) return false;
    return !window.shape || window.shape->Contains({screen.x - frame.left, screen.y - frame.top});
}

/// Children come first, from the top of the order down; who answers HTTRANSPARENT lets the next one have it.
MouseTarget Probe(Window& window, POINT screen) {
    const RECT client = ClientOnScreen(window);
    if (PtInRect(&client, screen)) {
        const std::vector<Window*> children = window.children;
        for (Window* child : children) {
            if (child->isDestroyed || !child->IsVisible() || !child->IsEnabled() || !Contains(*child, screen)) continue;
            if (const MouseTarget target = Probe(*child, screen); target.window) return target;
        }
    }
    const int hit = static_cast<int>(Send(window, WM_NCHITTEST, 0, MAKELPARAM(screen)));
    if (hit == HTTRANSPARENT || window.isDestroyed) return {};
    return {&window, hit};
}

UINT FirstMessageOf(int button) {
    switch (button) {
        case VK_RBUTTON:
            return WM_RBUTTONDOWN;
        case VK_MBUTTON:
            return WM_MBUTTONDOWN;
        default:
            return WM_LBUTTONDOWN;
    }
}

bool IsCloseTo(const std::optional<Press>& last, const DesktopEvent& event) {
    if (!last || last->button != event.button) return false;
    const int reach = event.isByFinger ? FingerReach : GetSystemMetrics(SM_CXDOUBLECLK);
    return event.time - last->time <= GetDoubleClickTime() && std::abs(event.point.x - last->point.x) < reach &&
           std::abs(event.point.y - last->point.y) < reach;
}

bool IsSecondPress(const DesktopEvent& event, const MouseTarget& target) {
    const std::optional<Press>& last = pointer.lastPress;
    if (!last || last->window != target.window->handle || last->hit != target.hit) return false;
    if (target.hit == HTCLIENT && !(target.window->type->description.style & CS_DBLCLKS)) return false;
    return IsCloseTo(last, event);
}

UINT ClientMessageFor(const DesktopEvent& event, const MouseTarget& target) {
    switch (event.kind) {
        case Kind::ButtonDown:
            return FirstMessageOf(event.button) + (IsSecondPress(event, target) ? 2 : 0);
        case Kind::ButtonUp:
            return FirstMessageOf(event.button) + 1;
        default:
            return WM_MOUSEMOVE;
    }
}

/// The buttons and keys of that moment, the event included.
WPARAM MouseFlags(const DesktopEvent& event) {
    const auto isDown = [&](int key) {
        if (event.button == key && event.kind == Kind::ButtonDown) return true;
        if (event.button == key && event.kind == Kind::ButtonUp) return false;
        return GetKeyState(key) < 0;
    };
    return (isDown(VK_LBUTTON) ? MK_LBUTTON : 0) | (isDown(VK_RBUTTON) ? MK_RBUTTON : 0) |
           (isDown(VK_MBUTTON) ? MK_MBUTTON : 0) | (isDown(VK_SHIFT) ? MK_SHIFT : 0) |
           (isDown(VK_CONTROL) ? MK_CONTROL : 0);
}

/// When the user did it, by our clock. The program may have been busy since, so that the shortest delay of all counts.
DWORD TickOf(const DesktopEvent& event) {
    const DWORD now = GetTickCount();
    if (event.kind != Kind::ButtonDown && event.kind != Kind::ButtonUp) return now;
    const DWORD gap = now - event.time;
    if (!pointer.clockGap || static_cast<LONG>(gap - *pointer.clockGap) < 0) pointer.clockGap = gap;
    return event.time + *pointer.clockGap;
}

MSG NewMouseMessage(const Window& window, UINT message, WPARAM wParam, LPARAM lParam, const DesktopEvent& event) {
    return {window.handle, message, wParam, lParam, TickOf(event), event.point};
}

/// There is no message for a wheel that turns sideways: what lies under the pointer is scrolled as by its bar.
std::optional<InputMessage> SidewaysMessageFor(const DesktopEvent& event) {
    const MouseTarget target = FindMouseTarget(event.point, event.window);
    if (!target.window || !IsUsable(*target.window) || !(target.window->style & WS_HSCROLL)) return std::nullopt;
    const WPARAM code = event.wheel > 0 ? SB_LINERIGHT : SB_LINELEFT;
    return InputMessage{NewMouseMessage(*target.window, WM_HSCROLL, code, 0, event)};
}

std::optional<InputMessage> WheelMessageFor(const DesktopEvent& event) {
    if (event.isSideways) return SidewaysMessageFor(event);
    const Window* target = FocusWindow() ? FocusWindow() : ActiveWindow();
    if (!target || !IsUsable(*target)) return std::nullopt;
    const WPARAM wParam = MAKEWPARAM(static_cast<DWORD>(MouseFlags(event)), static_cast<DWORD>(event.wheel));
    return InputMessage{NewMouseMessage(*target, WM_MOUSEWHEEL, wParam, MAKELPARAM(event.point), event)};
}

InputMessage ClientMessage(const Window& window, UINT message, const DesktopEvent& event) {
    const POINT origin = ClientOrigin(window);
    const POINT client{event.point.x - origin.x, event.point.y - origin.y};
    return {NewMouseMessage(window, message, MouseFlags(event), MAKELPARAM(client), event), HTCLIENT};
}

void NotePress(const DesktopEvent& event, const InputMessage& input) {
    if (event.kind != Kind::ButtonDown) return;
    const UINT client =
        input.hit == HTCLIENT ? input.message.message : input.message.message + (WM_MOUSEMOVE - WM_NCMOUSEMOVE);
    const bool completesDouble = client == FirstMessageOf(event.button) + 2;
    if (completesDouble)
        pointer.lastPress.reset();
    else
        pointer.lastPress = Press{input.message.hwnd, event.button, input.hit, event.point, event.time};
}

/// False when the press is only for the activation.
bool ActivateByPress(Window& target, int hit, UINT message) {
    Window& top = TopLevelOf(target);
    const LRESULT answer = Send(target, WM_MOUSEACTIVATE, reinterpret_cast<WPARAM>(top.handle),
                                MAKELPARAM(static_cast<DWORD>(hit), message));
    const bool stays = answer == MA_NOACTIVATE || answer == MA_NOACTIVATEANDEAT;
    if (!stays && !top.isDestroyed) Activate(&top, ActivationCause::Click);
    return answer != MA_ACTIVATEANDEAT && answer != MA_NOACTIVATEANDEAT;
}

void MoveCapture(Window* next) {
    Window* previous = pointer.capture;
    if (previous == next) return;
    pointer.capture = next;
    Backend().GrabPointer(next ? TopLevelOf(*next).native.get() : nullptr);
    if (previous) Send(*previous, WM_CAPTURECHANGED, 0, reinterpret_cast<LPARAM>(next ? next->handle : nullptr));
}

void NotePlaceOfPointer(HWND window, int hit) {
    pointer.hit = hit;
    for (const PointerWatch& watch : std::exchange(pointer.watches, {})) {
        if (watch.window == window && watch.hit == hit)
            pointer.watches.push_back(watch);
        else if (Window* record = FindWindowRecord(watch.window))
            watch.function(*record);
    }
}

}  // namespace

void TellWhenPointerLeaves(Window& window, void (*function)(Window& window)) {
    const PointerWatch watch{window.handle, pointer.hit, function};
    if (std::ranges::find(pointer.watches, watch) == pointer.watches.end()) pointer.watches.push_back(watch);
}

void NotePointerLeft() { NotePlaceOfPointer(nullptr, HTNOWHERE); }

MouseTarget FindMouseTarget(POINT screen, HWND first) {
    const std::vector<Window*> windows = Desktop().children;
    auto window = std::ranges::find(windows, FindWindowRecord(first));
    if (window == windows.end()) window = windows.begin();
    for (; window != windows.end(); ++window) {
        Window& topLevel = **window;
        if (topLevel.isDestroyed || !topLevel.IsVisible() || topLevel.style & WS_MINIMIZE ||
            !Contains(topLevel, screen))
            continue;
        if (!topLevel.IsEnabled()) return {&topLevel, HTERROR};
        if (const MouseTarget target = Probe(topLevel, screen); target.window) return target;
    }
    return {};
}

std::optional<InputMessage> MouseMessageFor(const DesktopEvent& event) {
    if (event.kind == Kind::Wheel) return WheelMessageFor(event);
    if (pointer.capture)
        return ClientMessage(*pointer.capture, ClientMessageFor(event, {pointer.capture, HTCLIENT}), event);
    const MouseTarget target = FindMouseTarget(event.point, event.window);
    if (!target.window) {
        NotePointerLeft();
        return std::nullopt;
    }
    const UINT message = ClientMessageFor(event, target);
    if (target.hit == HTCLIENT) return ClientMessage(*target.window, message, event);
    return InputMessage{NewMouseMessage(*target.window, message - (WM_MOUSEMOVE - WM_NCMOUSEMOVE),
                                        static_cast<WPARAM>(target.hit), MAKELPARAM(event.point), event),
                        target.hit};
}

bool PrepareMouseMessage(const DesktopEvent& event, const InputMessage& input) {
    if (event.kind == Kind::Wheel) return true;
    if (event.kind == Kind::ButtonDown && IsCloseTo(std::exchange(pointer.spentPress, std::nullopt), event))
        return false;
    NotePlaceOfPointer(input.message.hwnd, input.hit);
    NotePress(event, input);
    if (event.kind == Kind::ButtonUp) pointer.drift = {};
    if (pointer.capture) return true;
    Window* target = FindWindowRecord(input.message.hwnd);
    if (!target) return false;
    // The press is told by its client message, also outside the client area.
    const UINT message = event.kind == Kind::PointerMove
                             ? WM_MOUSEMOVE
                             : FirstMessageOf(event.button) + (event.kind == Kind::ButtonUp ? 1 : 0);
    if (event.kind == Kind::ButtonDown && input.hit != HTERROR && !ActivateByPress(*target, input.hit, message))
        return false;
    Send(*target, WM_SETCURSOR, reinterpret_cast<WPARAM>(target->handle),
         MAKELPARAM(static_cast<DWORD>(input.hit), message));
    return input.hit != HTERROR && !target->isDestroyed;
}

POINT PointerForProgram(POINT desktop) {
    POINT point{desktop.x + pointer.drift.x, desktop.y + pointer.drift.y};
    if (pointer.clip) {
        point.x = std::clamp(point.x, pointer.clip->left, pointer.clip->right - 1);
        point.y = std::clamp(point.y, pointer.clip->top, pointer.clip->bottom - 1);
    }
    return point;
}

void SpendPress() { pointer.spentPress = pointer.lastPress; }

void ForgetPointer() { pointer = {}; }

void ForgetCaptureOf(const Window& window) {
    if (pointer.capture == &window) pointer.capture = nullptr;
}

Window* CaptureWindow() { return pointer.capture; }

void CancelModes() {
    if (pointer.capture) Send(*pointer.capture, WM_CANCELMODE);
}

HWND SetCapture(HWND window) {
    return WithWindow(window, [](Window& record) {
        const HWND previous = GetCapture();
        MoveCapture(&record);
        return previous;
    });
}

HWND GetCapture() {
    return OnWindowThread([] { return pointer.capture ? pointer.capture->handle : nullptr; });
}

BOOL ReleaseCapture() {
    return OnWindowThread([] {
        MoveCapture(nullptr);
        return TRUE;
    });
}

HCURSOR SetCursor(HCURSOR cursor) {
    return OnWindowThread([&] {
        const HCURSOR previous = std::exchange(pointer.cursor, cursor);
        if (previous != cursor) Backend().SetPointer(cursor);
        return previous;
    });
}

HCURSOR GetCursor() {
    return OnWindowThread([] { return pointer.cursor; });
}

BOOL GetCursorPos(POINT* point) {
    return OnWindowThread([&] {
        *point = PointerForProgram(Backend().PointerPosition());
        return TRUE;
    });
}

BOOL SetCursorPos(int x, int y) {
    return OnWindowThread([&] {
        pointer.drift = {};
        const POINT place = PointerForProgram({x, y});
        if (!Backend().MovePointer(place)) {
            const POINT desktop = Backend().PointerPosition();
            pointer.drift = {place.x - desktop.x, place.y - desktop.y};
        }
        AddPointerMove(place);
        return TRUE;
    });
}

BOOL ClipCursor(const RECT* rectangle) {
    return OnWindowThread([&] {
        pointer.clip.reset();
        if (rectangle && !IsEmpty(*rectangle)) pointer.clip = *rectangle;
        return TRUE;
    });
}

UINT GetDoubleClickTime() { return Backend().DoubleClickTime(); }

HWND WindowFromPoint(POINT point) {
    return OnWindowThread([&]() -> HWND {
        const POINT pointerNow = Backend().PointerPosition();
        const bool isAtPointer = pointerNow.x == point.x && pointerNow.y == point.y;
        if (isAtPointer && Backend().IsPointerOutside()) return nullptr;
        const MouseTarget target = FindMouseTarget(point);
        return target.window ? target.window->handle : nullptr;
    });
}
