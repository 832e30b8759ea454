#include <cstring>

#include "platform/base/file.h"
#include "platform/window/drop_files.h"
#include "platform/window/input.h"
#include "platform/window/menu.h"
#include "platform/window/menu_loop.h"
#include "platform/window/monitors.h"
#include "platform/window/place.h"
#include "platform/window/stranded_windows.h"
#include "platform/window/top_level.h"

// What the desktop does with our windows by itself.

namespace {

using Kind = DesktopEvent::Kind;

bool TakesFiles(const Window& window) {
    return window.dropReceiver || (window.exStyle & WS_EX_ACCEPTFILES && IsUsable(window));
}

/// The window under the drop gets it, or the next one around it or behind it that takes files: a box may just have come
/// up there, and the other program takes the files for delivered.
void DropFiles(const DesktopEvent& event) {
    Window* window = FindMouseTarget(event.point, event.window).window;
    while (window && window != &Desktop() && !TakesFiles(*window))
        window = window->owner ? window->owner : window->parent;
    if (!window || window == &Desktop()) return;
    if (window->dropReceiver) {
        window->dropReceiver(event.point, event.files);
        return;
    }
    const POINT origin = ClientOrigin(*window);
    const POINT client{event.point.x - origin.x, event.point.y - origin.y};
    const RECT area = ClientOnScreen(*window);
    const HGLOBAL block = NewDropFiles(event.files, client, !PtInRect(&area, event.point));
    if (block) PostMessage(window->handle, WM_DROPFILES, reinterpret_cast<WPARAM>(block), 0);
}

/// A greyed Close item makes the button of the desktop's title bar do nothing.
bool CanClose(const Window& window) {
    if (!window.IsEnabled() || window.type->description.style & CS_NOCLOSE) return false;
    if (!window.systemMenu) return true;
    return !(GetMenuState(window.systemMenu, SC_CLOSE, MF_BYCOMMAND) & (MF_GRAYED | MF_DISABLED));
}

/// The user has picked a window; behind a dialog that is the dialog.
void FollowActivation(Window& window) {
    SetInFront(true);
    if (window.IsEnabled()) {
        Activate(&window, ActivationCause::Desktop);
    } else if (Window* dialog = DialogInFrontOf(window)) {
        // There is no other way back to a minimised dialog.
        if (dialog->style & WS_MINIMIZE) ShowWindow(dialog->handle, SW_RESTORE);
        Activate(dialog, ActivationCause::Program);
        RaiseOnDesktop(*dialog, true);
    }
}

/// It would lie over the windows of other programs. The message has its loop look at once.
void EndMenu() {
    Window* holder = CaptureWindow();
    if (!holder) return;
    CancelMenu(*holder);
    PostMessage(holder->handle, WM_NULL, 0, 0);
}

void TellTopLevelWindows(UINT message) {
    const std::vector<Window*> windows = Desktop().children;
    for (Window* window : windows) Send(*window, message);
}

void FollowWindowEvent(Window& window, const DesktopEvent& event) {
    switch (event.kind) {
        case Kind::Placed:
            FollowDesktopPlace(window, event.client, 0);
            break;
        case Kind::Maximised:
            FollowDesktopPlace(window, event.client, WS_MAXIMIZE);
            break;
        case Kind::Minimised:
            FollowDesktopPlace(window, SurfaceArea(window), WS_MINIMIZE);
            break;
        case Kind::Exposed:
            if (window.surface) window.surface->AddDamage({0, 0, window.surface->Width(), window.surface->Height()});
            break;
        case Kind::Activated:
            FollowActivation(window);
            break;
        case Kind::CloseRequested:
            if (CanClose(window)) PostMessage(window.handle, WM_SYSCOMMAND, SC_CLOSE, 0);
            break;
        default:
            break;
    }
}

}  // namespace

HGLOBAL NewDropFiles(const std::vector<std::string>& nativePaths, POINT client, bool isInFrame) {
    std::string names;
    for (const std::string& path : nativePaths)
        // An empty name would end the list.
        if (const std::string shown = FromNativePath(path); !shown.empty()) names += shown + '\0';
    names += '\0';
    const HGLOBAL block = GlobalAlloc(GHND, sizeof(DROPFILES) + names.size());
    if (!block) return nullptr;
    auto* drop = static_cast<DROPFILES*>(GlobalLock(block));
    *drop = {sizeof(DROPFILES), client, isInFrame, FALSE};
    std::memcpy(drop + 1, names.data(), names.size());
    GlobalUnlock(block);
    return block;
}

void FollowDesktopEvent(const DesktopEvent& event) {
    switch (event.kind) {
        case Kind::KeyLost:
            NoteKey(event.key, false);
            return;
        case Kind::PointerLeft:
            NotePointerLeft();
            return;
        case Kind::Deactivated:
            EndMenu();
            Activate(nullptr, ActivationCause::Desktop);
            SetInFront(false);
            return;
        case Kind::FilesDropped:
            DropFiles(event);
            return;
        case Kind::MonitorsChanged: {
            const bool lieOtherwise = RefreshMonitors();
            TellTopLevelWindows(WM_DISPLAYCHANGE);
            if (lieOtherwise) BringBackStrandedWindows();
            return;
        }
        default:
            break;
    }
    if (Window* window = FindWindowRecord(event.window); window && IsTopLevel(*window))
        FollowWindowEvent(*window, event);
}
