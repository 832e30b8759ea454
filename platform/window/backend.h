#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/screen/surface.h"
#include "platform/window/window.h"

// What the window core asks of a desktop, and what a desktop tells it. Two backends fill the table: headless,
// which tests drive, and sdl, a real desktop. The core knows nothing else of either.

/// A window of the desktop's own: the place where one top-level window of ours is shown.
struct NativeWindow {
    virtual ~NativeWindow() = default;
};

struct NativeWindowRequest {
    HWND window = nullptr;
    RECT client{};           ///< on the screen
    bool decorated = false;  ///< the desktop draws its title bar and moves it
    bool resizable = false;
    bool topmost = false;
    bool inTaskList = true;
    bool isMenuOrTip = false;
    bool isDialog = false;
    NativeWindow* owner = nullptr;
    std::string title;
};

struct MonitorRecord {
    RECT area{};
    RECT work{};
    bool primary = false;
    std::string name;
};

/// An event of the desktop, in screen coordinates and the layer's key codes.
struct DesktopEvent {
    enum class Kind {
        PointerMove,
        PointerLeft,  ///< for the windows of another program
        ButtonDown,
        ButtonUp,
        Wheel,
        KeyDown,
        KeyUp,
        KeyLost,  ///< no longer held, but not by an act on our windows
        Placed,   ///< moved or sized by the desktop, and no longer minimised or maximised
        Minimised,
        Maximised,  ///< or full screen
        Exposed,
        Activated,
        Deactivated,
        CloseRequested,
        FilesDropped,
        MonitorsChanged,
    };
    Kind kind{};
    HWND window = nullptr;  ///< where it happened, as far as the desktop tells
    DWORD time = 0;         ///< when a mouse button went down or up, in milliseconds on a clock of the desktop's own
    POINT point{};
    RECT client{};
    int button = 0;           ///< VK_LBUTTON, VK_RBUTTON or VK_MBUTTON
    bool isByFinger = false;  ///< a press on a touch screen
    int wheel = 0;            ///< multiples of WHEEL_DELTA, away from the user or to the right
    bool isSideways = false;
    int key = 0;
    bool extendedKey = false;
    bool repeated = false;
    std::string text;                ///< whole characters that a KeyDown types
    std::vector<std::string> files;  ///< native paths
};

struct DesktopBackend {
    virtual ~DesktopBackend() = default;

    virtual bool HasUser() const = 0;  ///< without one, boxes log their text and take the default answer
    /// Null when it can't be made, as when it's larger than the desktop allows.
    virtual std::unique_ptr<NativeWindow> CreateNativeWindow(const NativeWindowRequest& request) = 0;
    virtual void Show(NativeWindow& window, int command) = 0;  ///< an SW_ value
    /// Where a maximised window lies is chosen by the desktop. This counts then only if nothing there does that.
    virtual void SetPlace(NativeWindow& window, const RECT& client) = 0;
    /// The last place is meant to stay. If the desktop has kept another one, the next events tell it.
    virtual void ConfirmPlace(NativeWindow&) {}
    /// What the window shows as soon as it has its next place, which follows.
    virtual void PreparePicture(NativeWindow&, const Surface&) {}
    virtual void SetLimits(NativeWindow& window, SIZE minimum, SIZE maximum) = 0;
    virtual void SetTitle(NativeWindow& window, const std::string& title) = 0;
    virtual void SetIcon(NativeWindow& window, HICON icon) = 0;
    virtual void SetTopmost(NativeWindow& window, bool isTopmost) = 0;
    virtual void SetShape(NativeWindow& window, const Region* shape) = 0;  ///< within the client area; null: all of it
    virtual void Raise(NativeWindow& window, bool activate) = 0;
    virtual void Present(NativeWindow& window, const Surface& surface, const Region& damage) = 0;

    virtual void SetPointer(HCURSOR cursor) = 0;  ///< null hides it
    virtual POINT PointerPosition() = 0;
    /// Tells of no move: the core does that. False where the desktop forbids it.
    virtual bool MovePointer(POINT point) = 0;
    virtual void GrabPointer(NativeWindow* window) = 0;  ///< null ends it
    /// Whether another program covers our windows at the pointer.
    virtual bool IsPointerOutside() = 0;
    virtual bool IsKeyDownNow(int key) = 0;

    /// Of the caret, in the window with the keyboard: what is composed shows there until it is text.
    virtual void SetTextPlace(const RECT&) {}
    virtual void EndComposing() {}  ///< drops what isn't text yet, or it would go to the next field
    virtual void AllowScreenSaver(bool allow) = 0;
    virtual std::vector<MonitorRecord> Monitors() = 0;
    virtual int Scale() = 0;
    virtual UINT DoubleClickTime() { return 500; }  ///< in milliseconds
    /// Fills a picture of the area's size with what the screen shows there, other programs too. False where the
    /// desktop forbids it.
    virtual bool ReadScreen(const RECT& area, Surface& picture) = 0;

    virtual std::string ClipboardText() = 0;
    virtual void SetClipboardText(const std::string& text) = 0;
    /// False once another program has copied something since.
    virtual bool IsClipboardOurs() = 0;

    /// Another program is about to show what the user has asked for here. Handed to that program, the answer allows it
    /// to come to the front; empty where the desktop has no such thing.
    virtual std::string AnnounceProgram() { return {}; }

    /// Takes what has happened, without waiting. Only called on the thread that started the backend, and only when
    /// everything taken before is done.
    virtual std::vector<DesktopEvent> TakeEvents() = 0;
    /// The program has nothing left to do and would sleep now. True when that brought up something new.
    virtual bool ActWhenIdle() { return false; }
    /// Until events have to be taken even if none come; nothing when that can wait.
    virtual std::optional<std::chrono::milliseconds> LongestSleep() { return std::nullopt; }
    /// Becomes readable when there may be events; -1 for none.
    virtual int EventDescriptor() = 0;
};

std::unique_ptr<DesktopBackend> CreateHeadlessBackend(bool hasUser);
/// Null when no X server answers. XWayland is one.
std::unique_ptr<DesktopBackend> CreateSdlBackend();

/// Chosen once, before the first window. A program that never chooses gets the desktop, or headless without a user.
void UseBackend(std::unique_ptr<DesktopBackend> backend);
DesktopBackend& Backend();
