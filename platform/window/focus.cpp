#include <algorithm>

#include "platform/screen/pixels.h"
#include "platform/window/input.h"
#include "platform/window/place.h"
#include "platform/window/scrolled_client.h"
#include "platform/window/top_level.h"
#include "platform/window/tree.h"

// Who is active and who has the keyboard.

namespace {

/// Until the desktop has told, a program that shows a window counts as the one that the user works with.
enum class Standing { Unknown, InFront, Behind };

struct FocusState {
    Window* active = nullptr;
    Window* focus = nullptr;
    Standing standing = Standing::Unknown;
};

FocusState state;
bool isSaverAllowed = true;

HWND HandleOf(const Window* window) { return window ? window->handle : nullptr; }

/// A handler may give the focus away again at once; then that is what holds.
void MoveFocus(Window* next) {
    Window* previous = state.focus;
    if (previous == next) return;
    state.focus = next;
    if (previous) Send(*previous, WM_KILLFOCUS, reinterpret_cast<WPARAM>(HandleOf(next)));
    if (next && state.focus == next) Send(*next, WM_SETFOCUS, reinterpret_cast<WPARAM>(HandleOf(previous)));
    if (next && state.focus == next) BringFocusIntoView();
}

void SendActivation(Window& window, WPARAM kind, const Window* other) {
    window.looksActive = kind != WA_INACTIVE;
    Send(window, WM_NCACTIVATE, window.looksActive);
    const DWORD isMinimised = (window.style & WS_MINIMIZE) != 0;
    Send(window, WM_ACTIVATE, MAKEWPARAM(static_cast<DWORD>(kind), isMinimised),
         reinterpret_cast<LPARAM>(HandleOf(other)));
}

/// Whether the user can go on with this window.
bool CanTakeOver(const Window& window) {
    return window.IsVisible() && window.IsEnabled() && !window.isEnding &&
           !(window.exStyle & WS_EX_TOOLWINDOW && !(window.style & WS_CAPTION));
}

/// The owner goes on where its popup ends; else the next window below.
Window* Successor(const Window& window) {
    Window* owner = window.owner ? &TopLevelOf(*window.owner) : nullptr;
    if (owner && CanTakeOver(*owner)) return owner;
    const std::vector<Window*>& windows = Desktop().children;
    const auto next =
        std::ranges::find_if(windows, [&](const Window* other) { return other != &window && CanTakeOver(*other); });
    return next == windows.end() ? nullptr : *next;
}

/// A window may keep the screen saver off while the user works with it: it refuses the command that starts it.
void AskAboutScreenSaver(Window& window) {
    isSaverAllowed = false;
    Send(window, WM_SYSCOMMAND, SC_SCREENSAVE);
    Backend().AllowScreenSaver(isSaverAllowed);
}

void NotePopupOfOwner(Window& window) {
    window.lastActivePopup = window.handle;
    for (Window* owner = window.owner; owner; owner = owner->owner) owner->lastActivePopup = window.handle;
}

}  // namespace

void AllowScreenSaver() { isSaverAllowed = true; }

Window* ActiveWindow() { return state.active; }
Window* FocusWindow() { return state.focus; }

Window* DialogInFrontOf(const Window& topLevel) {
    const Window* owner = &topLevel;
    while (owner->owner) owner = &TopLevelOf(*owner->owner);
    Window* popup = FindWindowRecord(GetLastActivePopup(owner->handle));
    return popup && popup->IsEnabled() ? popup : nullptr;
}

void SetInFront(bool isInFront) {
    const Standing standing = isInFront ? Standing::InFront : Standing::Behind;
    if (state.standing == standing) return;
    const bool isNews = isInFront || state.standing != Standing::Unknown;
    state.standing = standing;
    if (!isNews) return;
    const std::vector<Window*> windows = Desktop().children;
    for (Window* window : windows) Send(*window, WM_ACTIVATEAPP, isInFront);
}

void Activate(Window* topLevel, ActivationCause cause) {
    if (topLevel && cause != ActivationCause::Program) RaiseInOrder(*topLevel);
    if (state.active == topLevel) return;
    Window* previous = state.active;
    state.active = topLevel;
    if (previous) SendActivation(*previous, WA_INACTIVE, topLevel);
    if (state.active != topLevel) return;
    if (!topLevel) {
        // The program remembers at WM_ACTIVATEAPP who has the keyboard, so that comes first.
        if (cause == ActivationCause::Desktop) SetInFront(false);
        MoveFocus(nullptr);
        return;
    }
    if (state.standing == Standing::Unknown || cause == ActivationCause::Click) SetInFront(true);
    NotePopupOfOwner(*topLevel);
    if (cause == ActivationCause::Program) {
        RaiseInOrder(*topLevel);
        // While the user works with another program, a new box of ours doesn't take the keyboard from it.
        RaiseOnDesktop(*topLevel, state.standing != Standing::Behind);
    }
    SendActivation(*topLevel, cause == ActivationCause::Click ? WA_CLICKACTIVE : WA_ACTIVE, previous);
    AskAboutScreenSaver(*topLevel);
}

void ActivateShown(Window& topLevel) {
    if (state.active == &topLevel)
        RaiseOnDesktop(topLevel, state.standing != Standing::Behind);
    else
        Activate(&topLevel, ActivationCause::Program);
}

void GiveUpInput(Window& window) {
    if (Window* capture = CaptureWindow(); capture && IsWithin(*capture, window)) {
        Send(*capture, WM_CANCELMODE);
        if (CaptureWindow() == capture) ReleaseCapture();
    }
    const bool isGone = !window.IsVisible() || window.isEnding;
    if (&window == state.active && isGone) {
        // Behind another program the next window only waits; it doesn't call the user back.
        const bool isBehind = state.standing == Standing::Behind;
        Activate(Successor(window), isBehind ? ActivationCause::Desktop : ActivationCause::Program);
    }
    if (!state.focus) return;
    if (isGone && IsWithin(*state.focus, window))
        MoveFocus(IsTopLevel(window) || window.parent->isEnding ? nullptr : window.parent);
    else if (&window == state.focus && !window.IsEnabled())
        MoveFocus(nullptr);
}

void ForgetInputOf(const Window& window) {
    if (state.active == &window) state.active = nullptr;
    if (state.focus == &window) state.focus = nullptr;
    ForgetCaptureOf(window);
}

void ForgetFocus() { state = {}; }

HWND SetFocus(HWND window) {
    return OnWindowThread([&]() -> HWND {
        Window* next = FindWindowRecord(window);
        if (next ? !IsUsable(*next) || next->isEnding : window != nullptr) return nullptr;
        Window* previous = state.focus;
        if (next == previous) return HandleOf(previous);
        if (next) {
            Window& topLevel = TopLevelOf(*next);
            Activate(&topLevel, ActivationCause::Program);
            if (state.active != &topLevel || next->isDestroyed) return HandleOf(previous);
        }
        MoveFocus(next);
        return HandleOf(previous);
    });
}

HWND GetFocus() {
    return OnWindowThread([] { return HandleOf(state.focus); });
}

HWND GetActiveWindow() {
    return OnWindowThread([] { return HandleOf(state.active); });
}

BOOL SetForegroundWindow(HWND window) {
    return WithWindow(window, [](Window& record) -> BOOL {
        Window& topLevel = TopLevelOf(record);
        if (!topLevel.IsEnabled()) return FALSE;
        if (state.active == &topLevel) RaiseOnDesktop(topLevel, true);
        Activate(&topLevel, ActivationCause::Program);
        return TRUE;
    });
}

HWND GetForegroundWindow() {
    return OnWindowThread([] { return state.standing == Standing::Behind ? nullptr : HandleOf(state.active); });
}

BOOL EnableWindow(HWND window, BOOL enable) {
    return WithWindow(window, [&](Window& record) -> BOOL {
        const bool wasEnabled = record.IsEnabled();
        if (wasEnabled == (enable != FALSE)) return !wasEnabled;
        record.style ^= WS_DISABLED;
        if (!enable) GiveUpInput(record);
        Send(record, WM_ENABLE, enable != FALSE);
        return !wasEnabled;
    });
}

BOOL IsWindowEnabled(HWND window) {
    return WithWindow(window, [](Window& record) -> BOOL { return record.IsEnabled(); });
}
