#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <vector>

#include "platform/base/sync.h"
#include "platform/screen/surface.h"
#include "platform/window/window.h"

// Internal to the window side: the record of a window, the way to the window thread, the tree, and what modal loops
// need. Everything here belongs to the window thread; exported functions get there through OnWindowThread and
// WithWindow.

struct NativeWindow;

/// Lives until its last window has ended, also when its name is long gone.
struct WindowClass {
    std::string name;
    WNDCLASS description{};
};

enum class ScrollPart { None, LineUp, PageUp, Thumb, PageDown, LineDown };

struct ScrollBarState {
    int minimum = 0;
    int maximum = 100;
    int page = 0;
    int position = 0;
    int trackPosition = 0;
    bool isTracked = false;  ///< the thumb is dragged, and shows `trackPosition`
    bool isEnabled = true;
    ScrollPart hot = ScrollPart::None;  ///< under the pointer
    bool isPressed = false;
};

struct Window {
    HWND handle = nullptr;
    std::shared_ptr<WindowClass> type;
    WNDPROC procedure = nullptr;
    DWORD style = 0;
    DWORD exStyle = 0;
    HINSTANCE module = nullptr;
    LONG_PTR id = 0;
    std::string text;
    std::map<int, LONG_PTR> words;  ///< by byte offset
    std::map<std::string, HANDLE> properties;
    bool isEnding = false;     ///< it hears its last messages
    bool isDestroyed = false;  ///< the handle is no window any more

    Window* parent = nullptr;  ///< the desktop for top-level windows
    Window* owner = nullptr;
    std::vector<Window*> children;  ///< from the top of the order down
    RECT frame{};                   ///< in the client coordinates of the parent, like `client`
    RECT client{};
    int leastHeight = 0;          ///< of the client area: what has no room is scrolled
    std::optional<Region> shape;  ///< from the corner of the frame

    Region update;       ///< what is to be painted, from the corner of the client area
    Region frameUpdate;  ///< the same outside the client area, from the corner of the frame
    bool mustErase = false;
    bool isRedrawOff = false;

    ScrollBarState scrollBars[2];  ///< SB_HORZ and SB_VERT

    HMENU menu = nullptr;
    HMENU systemMenu = nullptr;
    std::shared_ptr<struct DialogRecord> dialog;  ///< what the dialog side keeps

    /// Takes files in place of WM_DROPFILES: native paths, and where they were dropped on the screen.
    std::function<void(POINT screen, const std::vector<std::string>& files)> dropReceiver;

    // Of top-level windows only.
    std::shared_ptr<Surface> surface;  ///< shared by all children; none until the window is first shown
    std::shared_ptr<NativeWindow> native;
    bool isNewlySized = false;  ///< parts of `surface` may never have been painted
    bool isPlaceHeld = false;   ///< the desktop learns of it when the picture for it is there
    RECT desktopPlace{};        ///< of `native`, as the desktop last had it
    RECT normalFrame{};         ///< where a maximised window returns to
    RECT frameBefore{};         ///< the one that the desktop has changed last
    bool returnsToMaximised = false;
    HICON icons[2]{};  ///< small and large
    HWND lastActivePopup = nullptr;
    bool mayBeStranded = false;  ///< at its normal place: monitors have changed since
    bool isHiddenWithOwner = false;
    bool looksActive = false;  ///< how its caption is drawn

    bool IsVisible() const { return (style & WS_VISIBLE) != 0; }
    bool IsChild() const { return (style & (WS_CHILD | WS_POPUP)) == WS_CHILD; }
    bool IsEnabled() const { return (style & WS_DISABLED) == 0; }
};

// ---- The window thread

/// All windows belong to one thread: the first of the process, or the one that chose the backend.
bool IsWindowThread();
/// Has the window thread run `call` in one of its message loops, and waits for it. False when `target` is given but
/// is no window, or ended before its turn came.
bool CarryToWindowThread(HWND target, void (*call)(void* context), void* context);

/// Records of destroyed windows stay readable until the outermost of these has ended. So code that sends messages
/// goes on using its Window& and only has to ask whether it is destroyed.
class RecordsStay {
public:
    RecordsStay();
    ~RecordsStay();
    RecordsStay(const RecordsStay&) = delete;
    RecordsStay& operator=(const RecordsStay&) = delete;
};

Window* FindWindowRecord(HWND handle);  ///< null for what is no window

/// What exported functions begin with: runs `call` on the window thread and gives back its answer.
template <typename Call>
auto OnWindowThread(Call&& call) {
    using Result = std::invoke_result_t<Call&>;
    if (IsWindowThread()) {
        const RecordsStay stay;
        return call();
    }
    struct Carried {
        std::remove_reference_t<Call>& call;
        Result result{};
    } carried{call};
    CarryToWindowThread(
        nullptr,
        [](void* context) {
            const RecordsStay stay;
            static_cast<Carried*>(context)->result = static_cast<Carried*>(context)->call();
        },
        &carried);
    return carried.result;
}

/// The same for functions of one window: `call` gets its record. 0 when there is no such window.
template <typename Call>
auto WithWindow(HWND handle, Call&& call) {
    using Result = std::invoke_result_t<Call&, Window&>;
    struct Carried {
        HWND handle;
        std::remove_reference_t<Call>& call;
        Result result{};

        void Run() {
            const RecordsStay stay;
            if (Window* window = FindWindowRecord(handle))
                result = call(*window);
            else
                SetLastError(ERROR_INVALID_WINDOW_HANDLE);
        }
    } carried{handle, call};
    if (IsWindowThread())
        carried.Run();
    else
        CarryToWindowThread(
            handle, [](void* context) { static_cast<Carried*>(context)->Run(); }, &carried);
    return carried.result;
}

/// Calls the window's procedure; 0 for a destroyed window.
LRESULT Send(Window& window, UINT message, WPARAM wParam = 0, LPARAM lParam = 0);
template <typename Record>
LRESULT Send(Window& window, UINT message, WPARAM wParam, Record* record) {
    return Send(window, message, wParam, reinterpret_cast<LPARAM>(record));
}

// ---- The tree

/// By name or atom, as the module sees it: its own classes, then the global ones.
std::shared_ptr<WindowClass> FindWindowClass(LPCSTR name, HINSTANCE module);

Window& Desktop();  ///< the parent of all top-level windows
inline bool IsTopLevel(const Window& window) { return window.parent == &Desktop(); }
Window& TopLevelOf(Window& window);
const Window& TopLevelOf(const Window& window);
/// Whether the window is `ancestor` or lies anywhere in it.
bool IsWithin(const Window& window, const Window& ancestor);
bool IsShown(const Window& window);   ///< visible, with everything that it lies in
bool IsUsable(const Window& window);  ///< enabled, with everything that it lies in

POINT ClientOrigin(const Window& window);  ///< on the screen
RECT FrameOnScreen(const Window& window);
RECT ClientOnScreen(const Window& window);

// ---- Modal loops

/// WM_CANCELMODE to whoever holds the mouse, for when something modal opens.
void CancelModes();
/// GetMessage for the loops of the layer: false at WM_QUIT, which stays for the loop outside. Each time the loop runs
/// dry, `idleOwner` gets WM_ENTERIDLE.
bool GetModalMessage(MSG* message, HWND idleOwner = nullptr, WPARAM idleKind = 0, HWND idleWindow = nullptr);

/// Timers of the layer itself. They come as WM_SYSTIMER, whose dispatch calls the function.
using LayerTimerFunction = void (*)(Window& window);
void StartLayerTimer(Window& window, LayerTimerFunction function, UINT milliseconds);
void StopLayerTimer(Window& window, LayerTimerFunction function);

/// Calls the function once when the pointer is no longer where the mouse message that is handled now has found it:
/// in this window, and in the same part of its frame.
void TellWhenPointerLeaves(Window& window, void (*function)(Window& window));

/// Keeps the text of a box that nobody was there to answer.
void LogBox(const std::string& text);
const std::vector<std::string>& LoggedBoxTexts();

// ---- What menus add to a window that has one

/// The height of the bar when the window is `width` wide.
int MenuBarHeight(const Window& window, int width);
void PaintMenuBar(Window& window, HDC dc, const RECT& bar);
void HoverOverMenuBar(Window& window, POINT screen);
void TrackMenuBarByMouse(Window& window, POINT screen);
/// With the character of a mnemonic; 0 only moves into the bar.
void TrackMenuBarByKey(Window& window, char32_t mnemonic);
void TrackSystemMenu(Window& window, POINT screen);

// ---- What the controls add

/// The classes that every module finds without registering them.
std::vector<WNDCLASS> ControlClasses();
WNDCLASS MenuWindowClass();
WNDCLASS DialogClass();
