#include <algorithm>

#include "platform/base/text.h"
#include "platform/screen/pixels.h"
#include "platform/window/input.h"
#include "platform/window/menu.h"
#include "platform/window/painting.h"
#include "platform/window/place.h"
#include "platform/window/queue.h"
#include "platform/window/top_level.h"
#include "platform/window/tree.h"

// The life of a window, and what it keeps for the program.

namespace {

/// Overlapped windows may leave their place to the system: each new one lies a little further down.
RECT FirstFrame(DWORD style, int x, int y, int width, int height) {
    const bool isOverlapped = !(style & (WS_CHILD | WS_POPUP));
    if (isOverlapped && (x == CW_USEDEFAULT || width == CW_USEDEFAULT)) {
        static int cascade = 0;
        RECT work{};
        SystemParametersInfo(SPI_GETWORKAREA, 0, &work, 0);
        const int step = GetSystemMetrics(SM_CYCAPTION) + GetSystemMetrics(SM_CYFRAME);
        const int offset = (cascade++ % 8 + 1) * step;
        if (x == CW_USEDEFAULT) {
            x = work.left + offset;
            y = work.top + offset;
        }
        if (width == CW_USEDEFAULT) {
            width = (work.right - work.left) * 3 / 4;
            height = (work.bottom - work.top) * 3 / 4;
        }
    }
    const auto known = [](int value) { return value == CW_USEDEFAULT ? 0 : value; };
    x = known(x);
    y = known(y);
    return {x, y, x + std::max(known(width), 0), y + std::max(known(height), 0)};
}

/// Calls the handlers of a new window; false when it doesn't want to live.
bool IntroduceWindow(Window& window, CREATESTRUCT& creation, const RECT& frame) {
    if (!Send(window, WM_NCCREATE, 0, &creation) || window.isDestroyed) return false;
    SetFirstFrame(window, frame);
    if (Send(window, WM_CREATE, 0, &creation) == -1 || window.isDestroyed) return false;
    SendSize(window);
    SendMove(window);
    return !window.isDestroyed;
}

void Destroy(Window& window);

void DestroyOwnedWindows(const Window& owner) {
    const std::vector<Window*> windows = Desktop().children;
    for (Window* window : windows)
        if (!window->isDestroyed && window->owner == &owner) Destroy(*window);
}

/// The parent hears WM_DESTROY before its children, and WM_NCDESTROY after them.
void SendEnd(Window& window) {
    DestroyOwnedWindows(window);
    if (window.isEnding) return;
    window.isEnding = true;
    GiveUpInput(window);
    Send(window, WM_DESTROY);
    const std::vector<Window*> children = window.children;
    for (Window* child : children)
        if (!child->isDestroyed) SendEnd(*child);
    Send(window, WM_NCDESTROY);

    ForgetInputOf(window);
    ForgetCaretOf(window);
    KillTimersOf(window.handle);
    DropMessagesOf(window.handle);
    if (window.menu && IsTopLevel(window)) DestroyMenu(window.menu);
    if (window.systemMenu) DestroyMenu(window.systemMenu);
    if (IsTopLevel(window)) LeaveDesktop(window);
    Unlink(window);
    RetireWindowRecord(window);
}

void Destroy(Window& window) {
    if (window.isEnding) return;
    if (window.IsVisible()) ApplyPosition(window, {.flags = SWP_ONLYSTATE | SWP_HIDEWINDOW});
    SendEnd(window);
}

/// Window words are looked up by their offset, the others by their name.
LONG_PTR* WordOf(Window& window, int index) {
    if (index < 0 && index != GWL_USERDATA) return nullptr;
    if (index >= window.type->description.cbWndExtra) return nullptr;
    return &window.words[index];
}

void SetStyle(Window& window, DWORD& style, LONG_PTR value, int index) {
    STYLESTRUCT change{style, static_cast<DWORD>(value)};
    style = change.styleNew;
    Send(window, WM_STYLECHANGED, static_cast<WPARAM>(index), &change);
}

std::string PropertyName(LPCSTR name) {
    return IS_INTRESOURCE(name) ? "#" + std::to_string(reinterpret_cast<UINT_PTR>(name)) : FoldCase(name);
}

}  // namespace

HWND CreateWindowEx(DWORD exStyle, LPCSTR className, LPCSTR text, DWORD style, int x, int y, int width, int height,
                    HWND parent, HMENU menuOrId, HINSTANCE module, void* parameter) {
    return OnWindowThread([&]() -> HWND {
        const std::shared_ptr<WindowClass> type = FindWindowClass(className, module);
        if (!type) {
            SetLastError(ERROR_CANNOT_FIND_WND_CLASS);
            return nullptr;
        }
        const bool isChild = (style & (WS_CHILD | WS_POPUP)) == WS_CHILD;
        Window* relative = parent ? FindWindowRecord(parent) : nullptr;
        if (relative ? relative->isEnding || TopLevelOf(*relative).isEnding : parent || isChild) {
            SetLastError(ERROR_INVALID_WINDOW_HANDLE);
            return nullptr;
        }

        const RECT frame = FirstFrame(style, x, y, width, height);
        Window& window = AddWindowRecord();
        window.type = type;
        window.procedure = type->description.lpfnWndProc;
        window.style = style & ~WS_VISIBLE;
        window.exStyle = exStyle;
        window.module = module;
        window.frame = window.client = frame;
        if (isChild) {
            window.id = reinterpret_cast<LONG_PTR>(menuOrId);
            Link(window, *relative, relative->children.size());
        } else {
            window.menu = menuOrId;
            if (relative && relative != &Desktop()) window.owner = &TopLevelOf(*relative);
            Link(window, Desktop(), 0);
            RaiseInOrder(window);
        }

        CREATESTRUCT creation{parameter,
                              module,
                              menuOrId,
                              parent,
                              frame.bottom - frame.top,
                              frame.right - frame.left,
                              frame.top,
                              frame.left,
                              static_cast<LONG>(style),
                              text,
                              className,
                              exStyle};
        if (!IntroduceWindow(window, creation, frame)) {
            if (!window.isDestroyed) Destroy(window);
            return nullptr;
        }
        if (style & WS_VISIBLE) {
            const int command = style & WS_MAXIMIZE   ? SW_SHOWMAXIMIZED
                                : style & WS_MINIMIZE ? SW_SHOWMINIMIZED
                                                      : SW_SHOW;
            window.style &= ~(WS_MAXIMIZE | WS_MINIMIZE);
            ShowWindow(window.handle, command);
        }
        return window.isDestroyed ? nullptr : window.handle;
    });
}

BOOL DestroyWindow(HWND window) {
    return WithWindow(window, [](Window& record) -> BOOL {
        if (&record == &Desktop()) return FALSE;
        Destroy(record);
        return TRUE;
    });
}

LONG_PTR GetWindowLong(HWND window, int index) {
    return WithWindow(window, [&](Window& record) -> LONG_PTR {
        switch (index) {
            case GWL_WNDPROC:
                return reinterpret_cast<LONG_PTR>(record.procedure);
            case GWL_HINSTANCE:
                return reinterpret_cast<LONG_PTR>(record.module);
            case GWL_HWNDPARENT:
                return reinterpret_cast<LONG_PTR>(GetParent(window));
            case GWL_ID:
                return record.id;
            case GWL_STYLE:
                return static_cast<LONG>(record.style);
            case GWL_EXSTYLE:
                return static_cast<LONG>(record.exStyle);
            default:
                break;
        }
        const LONG_PTR* word = WordOf(record, index);
        return word ? *word : 0;
    });
}

LONG_PTR SetWindowLong(HWND window, int index, LONG_PTR value) {
    return WithWindow(window, [&](Window& record) -> LONG_PTR {
        const LONG_PTR previous = GetWindowLong(window, index);
        switch (index) {
            case GWL_WNDPROC:
                record.procedure = reinterpret_cast<WNDPROC>(value);
                return previous;
            case GWL_HINSTANCE:
                record.module = reinterpret_cast<HINSTANCE>(value);
                return previous;
            case GWL_HWNDPARENT: {
                Window* owner = FindWindowRecord(reinterpret_cast<HWND>(value));
                record.owner = owner ? &TopLevelOf(*owner) : nullptr;
                return previous;
            }
            case GWL_ID:
                record.id = value;
                return previous;
            case GWL_STYLE:
                SetStyle(record, record.style, value, index);
                return previous;
            case GWL_EXSTYLE:
                SetStyle(record, record.exStyle, value, index);
                return previous;
            default:
                break;
        }
        if (LONG_PTR* word = WordOf(record, index)) *word = value;
        return previous;
    });
}

HANDLE GetProp(HWND window, LPCSTR name) {
    return WithWindow(window, [&](Window& record) -> HANDLE {
        const auto found = record.properties.find(PropertyName(name));
        return found == record.properties.end() ? nullptr : found->second;
    });
}

BOOL SetProp(HWND window, LPCSTR name, HANDLE value) {
    return WithWindow(window, [&](Window& record) {
        record.properties[PropertyName(name)] = value;
        return TRUE;
    });
}

HANDLE RemoveProp(HWND window, LPCSTR name) {
    return WithWindow(window, [&](Window& record) -> HANDLE {
        const auto node = record.properties.extract(PropertyName(name));
        return node.empty() ? nullptr : node.mapped();
    });
}

int GetWindowText(HWND window, LPSTR out, int size) {
    if (size <= 0) return 0;
    out[0] = 0;
    return static_cast<int>(SendMessage(window, WM_GETTEXT, static_cast<WPARAM>(size), out));
}

int GetWindowTextLength(HWND window) { return static_cast<int>(SendMessage(window, WM_GETTEXTLENGTH, 0, 0)); }

BOOL SetWindowText(HWND window, LPCSTR text) { return SendMessage(window, WM_SETTEXT, 0, text) != 0; }
