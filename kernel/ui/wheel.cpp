#include "kernel/ui/wheel.h"

#include <algorithm>
#include <string>

#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/lang_windows.h"
#include "kernel/runtime/numtext.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/registry.h"
#include "kernel/ui/window_tools.h"
#include "platform/base/module.h"
#include "platform/base/text.h"

namespace {

bool isRouting = true;

// ---- Scrolling

bool HasRange(HWND window, int bar, DWORD style) {
    int minimum = 0, maximum = 0;
    return static_cast<DWORD>(GetWindowLong(window, GWL_STYLE)) & style &&
           GetScrollRange(window, bar, &minimum, &maximum) && maximum > minimum;
}

bool IsShiftDown() { return GetKeyState(VK_SHIFT) < 0; }

/// The axis that the window's scroll bars leave: vertical, or horizontal while Shift is held. 0 for none.
int AxisOf(HWND window) {
    const bool vertical = HasRange(window, SB_VERT, WS_VSCROLL), horizontal = HasRange(window, SB_HORZ, WS_HSCROLL);
    if (vertical && !(horizontal && IsShiftDown())) return QVWHEEL_VERTICAL;
    return horizontal ? QVWHEEL_HORIZONTAL : 0;
}

UINT LinesSetting() {
    UINT lines = 0;
    SystemParametersInfo(SPI_GETWHEELSCROLLLINES, 0, &lines, 0);
    return lines ? lines : 3;
}

// ---- Wheel messages of the standard controls

using Subclass = LRESULT (*)(WNDPROC previous, HWND window, UINT message, WPARAM wParam, LPARAM lParam);

LRESULT PassUp(HWND window, WPARAM wParam, LPARAM lParam) {
    if (QvWheel_PassToHover(window, wParam, lParam)) return 0;
    return SendMessage(GetParent(window), WM_MOUSEWHEEL, wParam | QVWHEEL_FROMCHILD, lParam);
}

LRESULT EditOrList(WNDPROC previous, HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_MBUTTONDOWN || message == WM_MBUTTONUP) {
        PostMessage(GetParent(window), message, wParam, lParam);
        return 0;
    }
    return message == WM_MOUSEWHEEL ? PassUp(window, wParam, lParam)
                                    : CallWindowProc(previous, window, message, wParam, lParam);
}

LRESULT List(WNDPROC previous, HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (!IsWindowEnabled(GetAncestor(window, GA_ROOT)))
        return CallWindowProc(previous, window, message, wParam, lParam);
    return EditOrList(previous, window, message, wParam, lParam);
}

LRESULT Combo(WNDPROC previous, HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message != WM_MOUSEWHEEL) return CallWindowProc(previous, window, message, wParam, lParam);
    RECT place{};
    GetWindowRect(window, &place);
    if (PtInRect(&place, PointFromLParam(lParam)))
        CallWindowProc(previous, window, message, wParam, lParam);
    else
        QvWheel_PassToHover(window, wParam, lParam);
    return QVWHEEL_HANDLED;
}

template <int Index>
LRESULT Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);

struct ControlClass {
    const char* name;
    Subclass subclass;
    WNDPROC procedure;
    WNDPROC previous;
};
ControlClass controlClasses[] = {{"Edit", EditOrList, Procedure<0>, nullptr},
                                 {"ListBox", List, Procedure<1>, nullptr},
                                 {"ComboBox", Combo, Procedure<2>, nullptr},
                                 {"SysTreeView32", List, Procedure<3>, nullptr},
                                 {"SysListView32", List, Procedure<4>, nullptr}};

template <int Index>
LRESULT Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    const ControlClass& control = controlClasses[Index];
    return isRouting ? control.subclass(control.previous, window, message, wParam, lParam)
                     : CallWindowProc(control.previous, window, message, wParam, lParam);
}

/// The procedure of a class is changed through one of its windows.
WNDPROC ReplaceProcedure(const char* className, WNDPROC procedure) {
    const HWND window =
        CreateWindowEx(0, className, nullptr, WS_POPUP, 0, 0, 0, 0, nullptr, nullptr, KernelModule(), nullptr);
    if (!window) return nullptr;
    const auto previous =
        reinterpret_cast<WNDPROC>(SetClassLong(window, GCL_WNDPROC, reinterpret_cast<LONG_PTR>(procedure)));
    DestroyWindow(window);
    return previous;
}

// ---- Auto-scroll

constexpr char OriginClass[] = "QV.OriginIcon";
constexpr int OriginSize = 32;
constexpr COLORREF OriginBackground = RGB(255, 0, 255);
constexpr UINT OriginCreate = 1;
constexpr UINT OriginDestroy = 2;
constexpr UINT OriginHide = 3;
constexpr UINT OriginShow = 4;

POINT CursorInClient(HWND window) {
    POINT point{};
    GetCursorPos(&point);
    ScreenToClient(window, &point);
    return point;
}

/// Steps beyond the dead zone, at least one, with their direction; 0 inside it.
struct Steps {
    int direction;
    int count;
};
Steps StepsBeyond(int at, int low, int high, int divisor) {
    if (at < low) return {QVWHEEL_UP, std::max((low - at) / divisor, 1)};
    if (at > high) return {2, std::max((at - high) / divisor, 1)};
    return {0, 0};
}

void ScrollHorizontally(QVAUTOSCROLL& scroll, Steps steps) {
    if (scroll.callback) {
        scroll.callback(scroll.window, QVWHEEL_HORIZONTAL, steps.direction, steps.count);
        return;
    }
    if (++scroll.ticks < scroll.slowDown) return;
    scroll.ticks = 0;
    for (int i = 0; i < steps.count; ++i) {
        if (scroll.invalidate) InvalidateRect(scroll.window, &scroll.zone, FALSE);
        QvWheel_ScrollWindow({scroll.window, QVWHEEL_HORIZONTAL, steps.direction, 1});
    }
    if (scroll.invalidate) UpdateWindow(scroll.window);
}

void OnTimer(QVAUTOSCROLL& scroll) {
    const POINT cursor = CursorInClient(scroll.window);
    if (QvWheel_AutoScrollPtInOrigin(&scroll, cursor)) return;
    if (scroll.horizontal)
        ScrollHorizontally(scroll, StepsBeyond(cursor.x, scroll.zone.left, scroll.zone.right, scroll.divisor));
    if (!scroll.vertical) return;
    const Steps steps = StepsBeyond(cursor.y, scroll.zone.top, scroll.zone.bottom, scroll.divisor);
    if (scroll.callback)
        scroll.callback(scroll.window, QVWHEEL_VERTICAL, steps.direction, steps.count);
    else
        QvWheel_ScrollWindow({scroll.window, QVWHEEL_VERTICAL, steps.direction, steps.count});
}

void OnMouse(QVAUTOSCROLL& scroll, HWND origin, UINT message, WPARAM wParam, LPARAM lParam) {
    POINT point = PointFromLParam(lParam);
    MapWindowPoints(origin, scroll.window, &point, 1);
    if (!QvWheel_AutoScrollInProgress(&scroll)) {
        PostMessage(scroll.window, message, wParam, MAKELPARAM(point.x, point.y));
        return;
    }
    if (message == WM_MOUSEMOVE) {
        QvWheel_AutoScrollSetCursor(&scroll);
        return;
    }
    // A click without a drag leaves the scrolling on until the next click.
    if (message != WM_MBUTTONUP || !QvWheel_AutoScrollPtInOrigin(&scroll, point)) QvWheel_AutoScrollTerminate(&scroll);
}

void PaintOrigin(HWND window, HBITMAP image) {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window, &paint);
    const HDC memory = CreateCompatibleDC(dc);
    const HGDIOBJ old = SelectObject(memory, image);
    BitBlt(dc, 0, 0, OriginSize, OriginSize, memory, 0, 0, SRCCOPY);
    SelectObject(memory, old);
    DeleteDC(memory);
    EndPaint(window, &paint);
}

LRESULT OriginProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    auto* scroll = reinterpret_cast<QVAUTOSCROLL*>(GetWindowLong(window, GWL_USERDATA));
    if (!scroll) return DefWindowProc(window, message, wParam, lParam);
    switch (message) {
        case WM_PAINT:
            PaintOrigin(window, scroll->image);
            return 0;
        case WM_SETCURSOR:
            QvWheel_AutoScrollSetCursor(scroll);
            return TRUE;
        case WM_TIMER:
            OnTimer(*scroll);
            return 0;
        case WM_KEYDOWN:
        case WM_MOUSEWHEEL:
            if (QvWheel_AutoScrollInProgress(scroll)) QvWheel_AutoScrollTerminate(scroll);
            return 0;
        case WM_CAPTURECHANGED:
            if (scroll->run && scroll->originWindow) QvWheel_AutoScrollTerminate(scroll);
            return 0;
        default:
            if (message < WM_MOUSEFIRST || message > WM_MOUSELAST)
                return DefWindowProc(window, message, wParam, lParam);
            OnMouse(*scroll, window, message, wParam, lParam);
            return 0;
    }
}

/// The mark's picture; everything magenta is cut out of the window.
HRGN DrawOrigin(QVAUTOSCROLL& scroll) {
    const UINT id = scroll.horizontal && scroll.vertical ? 52 : scroll.horizontal ? 51 : 50;
    const HDC dc = GetDC(scroll.window);
    const HDC memory = CreateCompatibleDC(dc);
    scroll.image = CreateCompatibleBitmap(dc, OriginSize, OriginSize);
    const HGDIOBJ old = SelectObject(memory, scroll.image);
    const HBRUSH brush = CreateSolidBrush(OriginBackground);
    const RECT area{0, 0, OriginSize, OriginSize};
    FillRect(memory, &area, brush);
    DeleteObject(brush);
    const HCURSOR cursor = QvLoadCursor(KernelLanguage(), MAKEINTRESOURCE(id));
    DrawIconEx(memory, 0, 0, cursor, OriginSize, OriginSize, 0, nullptr, DI_NORMAL);

    const HRGN shape = CreateRectRgn(0, 0, 0, 0);
    for (int y = 0; y < OriginSize; ++y) {
        for (int x = 0, start = -1; x <= OriginSize; ++x) {
            const bool isPart = x < OriginSize && GetPixel(memory, x, y) != OriginBackground;
            if (isPart && start < 0) start = x;
            if (isPart || start < 0) continue;
            const HRGN run = CreateRectRgn(start, y, x, y + 1);
            CombineRgn(shape, shape, run, RGN_OR);
            DeleteObject(run);
            start = -1;
        }
    }
    SelectObject(memory, old);
    DeleteDC(memory);
    ReleaseDC(scroll.window, dc);
    return shape;
}

void CreateOrigin(QVAUTOSCROLL& scroll) {
    WNDCLASS description{};
    if (!GetClassInfo(scroll.module, OriginClass, &description)) {
        description = {};
        description.lpfnWndProc = OriginProcedure;
        description.hInstance = scroll.module;
        description.hCursor = LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW));
        description.lpszClassName = OriginClass;
        RegisterClass(&description);
    }
    POINT corner{scroll.x - OriginSize / 2, scroll.y - OriginSize / 2};
    ClientToScreen(scroll.window, &corner);
    constexpr DWORD ExStyle = WS_EX_TOPMOST | WS_EX_TOOLWINDOW | WS_EX_WINDOWEDGE | WS_EX_NOPARENTNOTIFY;
    scroll.originWindow = CreateWindowEx(ExStyle, OriginClass, nullptr, WS_POPUP, corner.x, corner.y, OriginSize,
                                         OriginSize, scroll.window, nullptr, scroll.module, nullptr);
    SetWindowLong(scroll.originWindow, GWL_USERDATA, reinterpret_cast<LONG_PTR>(&scroll));
    SetWindowRgn(scroll.originWindow, DrawOrigin(scroll), FALSE);
    ShowWindow(scroll.originWindow, SW_SHOWNOACTIVATE);
    if (scroll.run) scroll.previousFocus = SetFocus(scroll.originWindow);
}

void DestroyOrigin(QVAUTOSCROLL& scroll) {
    const HWND origin = std::exchange(scroll.originWindow, nullptr);
    if (scroll.run) SetFocus(scroll.previousFocus);
    SetWindowLong(origin, GWL_USERDATA, 0);
    DestroyWindow(origin);
    if (scroll.image) DeleteObject(std::exchange(scroll.image, nullptr));
}

}  // namespace

BOOL QvWheel_PassToHover(HWND window, WPARAM wParam, LPARAM lParam) {
    static bool isForwarding = false;
    if (!isRouting || isForwarding || GetCapture() || wParam & QVWHEEL_FORWARDED || window != GetFocus()) return FALSE;
    const HWND hovered = WindowFromPoint(PointFromLParam(lParam));
    if (!hovered || hovered == window) return FALSE;
    isForwarding = true;
    const LRESULT answer = SendMessage(hovered, WM_MOUSEWHEEL, wParam | QVWHEEL_FORWARDED, lParam);
    isForwarding = false;
    return answer == QVWHEEL_HANDLED;
}

HWND QvWheel_GetControlWindow(WPARAM keyFlags, LPARAM lParam, int* id) {
    if (!(keyFlags & QVWHEEL_FROMCHILD)) return nullptr;
    const HWND window = WindowFromPoint(PointFromLParam(lParam));
    if (window && id) *id = GetDlgCtrlID(window);
    return window;
}

void QvWheel_ScrollWindow(QVWHEELSCROLL scroll) {
    if (scroll.lines == 0) return;
    if (scroll.axis == QVWHEEL_DEFAULT) scroll.axis = AxisOf(scroll.window);
    if (scroll.axis == 0) return;
    const bool isHorizontal = scroll.axis == QVWHEEL_HORIZONTAL;
    bool byPage = false;
    UINT lines = static_cast<UINT>(scroll.lines);
    if (scroll.lines == QVWHEEL_DEFAULT) {
        lines = isHorizontal ? 1 : LinesSetting();
        byPage = lines == WHEEL_PAGESCROLL;
        if (byPage) lines = 1;
    } else {
        lines = std::min(lines, 5u);
    }
    const int back = scroll.direction == QVWHEEL_UP ? 0 : 1;
    const WPARAM code = static_cast<WPARAM>((byPage ? SB_PAGEUP : SB_LINEUP) + back);
    for (; lines > 0; --lines) SendMessage(scroll.window, isHorizontal ? WM_HSCROLL : WM_VSCROLL, code, 0);
}

BOOL QvWheel_AutoScrollInit(QVAUTOSCROLL* scroll) {
    if (!IsWindow(scroll->window) || !scroll->module) return FALSE;
    if (scroll->run) {
        scroll->vertical |= HasRange(scroll->window, SB_VERT, WS_VSCROLL);
        scroll->horizontal |= HasRange(scroll->window, SB_HORZ, WS_HSCROLL);
        if (scroll->vertical && scroll->horizontal && IsShiftDown()) scroll->vertical = FALSE;
    }
    if (!scroll->vertical && !scroll->horizontal) return FALSE;
    const auto orDefault = [](int& value, int usual) { value = value == QVWHEEL_DEFAULT ? usual : std::max(value, 1); };
    orDefault(scroll->deadZone, 16);
    orDefault(scroll->period, 75);
    orDefault(scroll->divisor, 25);
    orDefault(scroll->slowDown, 3);
    scroll->zone = {scroll->x - scroll->deadZone, scroll->y - scroll->deadZone, scroll->x + scroll->deadZone,
                    scroll->y + scroll->deadZone};
    scroll->image = nullptr;
    scroll->originWindow = nullptr;
    scroll->ticks = 0;
    if (!scroll->run) return TRUE;
    CreateOrigin(*scroll);
    QvWheel_AutoScrollSetCursor(scroll);
    SetCapture(scroll->originWindow);
    SetTimer(scroll->originWindow, QVWHEEL_TIMER, static_cast<UINT>(scroll->period), nullptr);
    return TRUE;
}

int QvWheel_AutoScrollTerminate(QVAUTOSCROLL* scroll) {
    if (scroll->run && scroll->originWindow) {
        const HWND origin = scroll->originWindow;
        KillTimer(origin, QVWHEEL_TIMER);
        SetWindowLong(origin, GWL_USERDATA, 0);  // losing the capture would end it once more
        if (GetCapture() == origin) ReleaseCapture();
        DestroyOrigin(*scroll);
    }
    *scroll = {};
    return 0;
}

BOOL QvWheel_AutoScrollInProgress(const QVAUTOSCROLL* scroll) {
    return scroll->run && scroll->originWindow && GetCapture() == scroll->originWindow;
}

BOOL QvWheel_AutoScrollPtInOrigin(const QVAUTOSCROLL* scroll, POINT point) { return PtInRect(&scroll->zone, point); }

void QvWheel_AutoScrollOriginIcon(QVAUTOSCROLL* scroll, UINT operation) {
    if (operation == OriginCreate) CreateOrigin(*scroll);
    if (!scroll->originWindow) return;
    if (operation == OriginDestroy) DestroyOrigin(*scroll);
    if (operation == OriginHide) ShowWindow(scroll->originWindow, SW_HIDE);
    if (operation == OriginShow) ShowWindow(scroll->originWindow, SW_SHOWNOACTIVATE);
}

HCURSOR QvWheel_AutoScrollSetCursor(const QVAUTOSCROLL* scroll) {
    // Rows above, inside and below the zone; columns left of, inside and right of it.
    static constexpr UINT Both[3][3] = {{45, 39, 43}, {42, 49, 40}, {46, 41, 44}};
    static constexpr UINT Horizontal[3] = {42, 48, 40};
    static constexpr UINT Vertical[3] = {39, 47, 41};
    const POINT cursor = CursorInClient(scroll->window);
    const auto third = [](LONG at, LONG low, LONG high) { return at < low ? 0 : at > high ? 2 : 1; };
    const int column = third(cursor.x, scroll->zone.left, scroll->zone.right);
    const int row = third(cursor.y, scroll->zone.top, scroll->zone.bottom);
    const UINT id = scroll->horizontal && scroll->vertical ? Both[row][column]
                    : scroll->horizontal                   ? Horizontal[column]
                                                           : Vertical[row];
    return SetCursor(QvLoadCursor(KernelLanguage(), MAKEINTRESOURCE(id)));
}

LONG QvWheel_Initialize(DWORD, BOOL enable) {
    QvWheel_UpdatePrefs(enable);
    return QvWheel_ExcludeIntelliPointScrolling();
}

void QvWheel_UpdatePrefs(BOOL enable) {
    if (enable) QvWheel_CreateQvGlobalSubclasses();
    isRouting = enable;
}

void QvWheel_Terminate(DWORD) {}

BOOL QvWheel_CreateQvGlobalSubclasses() {
    static bool isMade = false;
    if (std::exchange(isMade, true)) return FALSE;
    for (ControlClass& control : controlClasses) control.previous = ReplaceProcedure(control.name, control.procedure);
    return TRUE;
}

void QvWheel_DeleteQvGlobalSubclasses() {
    for (const ControlClass& control : controlClasses)
        if (control.previous) ReplaceProcedure(control.name, control.previous);
}

LONG QvWheel_ExcludeIntelliPointScrolling() {
    static constexpr char Exceptions[] = "Control Panel\\Microsoft Input Devices\\Mouse\\Exceptions";
    const std::string program = QvGetFileNamePtrA(ModulePath(nullptr).c_str());
    DWORD last = 1000;
    const UniqueKey list = CreateKey(HKEY_CURRENT_USER, Exceptions);
    char name[MAX_PATH];
    for (DWORD i = 0; list && RegEnumKey(list.get(), i, name, sizeof name) == ERROR_SUCCESS; ++i) {
        const DWORD number = QvTextToDWordToken(name, nullptr);
        if (number <= 1000 || number >= 2000) continue;
        last = std::max(last, number);
        char listed[MAX_PATH] = "";
        DWORD size = sizeof listed - 1;
        const UniqueKey entry = OpenKey(list.get(), name);
        RegQueryValueEx(entry.get(), "Filename", nullptr, nullptr, reinterpret_cast<BYTE*>(listed), &size);
        if (EqualNoCase(listed, program)) return ERROR_SUCCESS;
    }
    HKEY opened = nullptr;
    const LONG error = RegCreateKey(list.get(), std::to_string(last + 1).c_str(), &opened);
    if (error != ERROR_SUCCESS) return error;
    const UniqueKey entry(opened);
    const auto store = [opened](LPCSTR valueName, DWORD type, const void* data, std::size_t size) {
        return RegSetValueEx(opened, valueName, 0, type, static_cast<const BYTE*>(data), static_cast<DWORD>(size)) ==
               ERROR_SUCCESS;
    };
    static constexpr char Description[] = "Quorvane Application";
    constexpr DWORD Version = 0xFFFFFFFF;
    store("Filename", REG_SZ, program.c_str(), program.size() + 1) &&
        store("Description", REG_SZ, Description, sizeof Description) &&
        store("Version", REG_DWORD, &Version, sizeof Version);
    return ERROR_SUCCESS;
}
