#include "kernel/ui/window_tools.h"

#include <algorithm>
#include <cstring>

#include "kernel/ui/monitors.h"
#include "platform/base/memory.h"
#include "platform/base/text.h"
#include "platform/com/com.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/toolbar.h"

namespace {

constexpr UINT OnlyMove = SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE;
constexpr UINT OnlySize = SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE;

RECT InClient(HWND window, RECT rectangle) {
    MapWindowPoints(nullptr, window, reinterpret_cast<POINT*>(&rectangle), 2);
    return rectangle;
}

RECT WindowRect(HWND window) {
    RECT rectangle{};
    GetWindowRect(window, &rectangle);
    return rectangle;
}

/// Where windows may stand on the monitor of this rectangle.
RECT WorkAreaFor(const RECT& rectangle) {
    MONITORINFOEX information{};
    information.cbSize = sizeof information;
    if (QvMonitor_GetMonitorInfo(QvMonitor_MonitorFromRect(&rectangle, MONITOR_DEFAULTTOPRIMARY), &information))
        return information.rcWork;
    RECT area{};
    const HDC screen = GetDC(nullptr);
    GetClipBox(screen, &area);
    ReleaseDC(nullptr, screen);
    return area;
}

WINDOWPLACEMENT DefaultPlacement() {
    WINDOWPLACEMENT placement{sizeof placement, 0, SW_SHOWNORMAL, {-1, -1}, {-1, -1}, {}};
    RECT& normal = placement.rcNormalPosition;
    SystemParametersInfo(SPI_GETWORKAREA, 0, &normal, 0);
    InflateRect(&normal, -(normal.right - normal.left) / 16, -(normal.bottom - normal.top) / 16);
    return placement;
}

RECT ScreenRect() { return {0, 0, GetSystemMetrics(SM_CXSCREEN), GetSystemMetrics(SM_CYSCREEN)}; }

/// The area in which a window is centred.
RECT CentringArea(HWND reference, UINT flags) {
    if (!reference) return ScreenRect();
    if (!(flags & QVCENTER_CLIENT)) return WindowRect(reference);
    RECT client{};
    GetClientRect(reference, &client);
    MapWindowPoints(reference, nullptr, reinterpret_cast<POINT*>(&client), 2);
    return client;
}

POINT CentredCorner(const RECT& area, SIZE size, UINT mode, const POINT* point) {
    POINT centre{(area.left + area.right) / 2, (area.top + area.bottom) / 2};
    if (mode == QVCENTER_ONETHIRD)
        return {(area.left + area.right - size.cx) / 2, area.top + (area.bottom - area.top) / 3 - size.cy / 3};
    if (mode == QVCENTER_CURSOR) GetCursorPos(&centre);
    if (mode == QVCENTER_POINT && point) centre = *point;
    return {centre.x - size.cx / 2, centre.y - size.cy / 2};
}

}  // namespace

ATOM QvRegisterClass(const WNDCLASS* description) { return RegisterClass(description); }

BOOL QvUnregisterClass(LPCSTR name, HINSTANCE module) {
    WNDCLASS description;
    return name && GetClassInfo(module, name, &description) && UnregisterClass(name, module);
}

HWND QvActivatePrevAppInstance(LPCSTR className) {
    const HWND window = FindWindow(className, nullptr);
    if (!window) return nullptr;
    const HWND popup = GetLastActivePopup(window);
    if (IsIconic(popup)) {
        ShowWindow(popup, SW_RESTORE);
    } else {
        BringWindowToTop(window);
        SetForegroundWindow(popup);
    }
    return window;
}

HGLOBAL QvCopyHandle(HGLOBAL block) {
    const std::size_t size = GlobalSize(block);
    void* copy = GlobalLock(GlobalAlloc(GMEM_MOVEABLE, size));
    if (copy) std::memcpy(copy, GlobalLock(block), size);
    return copy;
}

BOOL QvGetRealClientRect(HWND window, RECT* rectangle) {
    const auto style = static_cast<DWORD>(GetWindowLong(window, GWL_STYLE));
    GetClientRect(window, rectangle);
    if (style & WS_HSCROLL) rectangle->bottom += GetSystemMetrics(SM_CYHSCROLL);
    if (style & WS_VSCROLL) rectangle->right += GetSystemMetrics(SM_CXVSCROLL);
    return TRUE;
}

BOOL QvGetWindowRectInParent(HWND window, RECT* rectangle) {
    *rectangle = InClient(GetParent(window), WindowRect(window));
    return TRUE;
}

BOOL QvDlgDeltaControlMove(HWND dialog, int id, int dx, int dy) {
    const HWND control = GetDlgItem(dialog, id);
    if (!control) return FALSE;
    const RECT place = InClient(dialog, WindowRect(control));
    return SetWindowPos(control, nullptr, place.left + dx, place.top + dy, 0, 0, OnlyMove);
}

BOOL QvDlgDeltaControlSize(HWND dialog, int id, int dx, int dy) {
    const HWND control = GetDlgItem(dialog, id);
    if (!control) return FALSE;
    RECT client{};
    GetClientRect(control, &client);
    return SetWindowPos(control, nullptr, 0, 0, client.right + dx, client.bottom + dy, OnlySize);
}

void QvDlgEnableControls(HWND dialog, const int* ids, int count, BOOL enable) {
    for (int i = 0; i < count; ++i) EnableWindow(GetDlgItem(dialog, ids[i]), enable);
}

void QvDlgShowControls(HWND dialog, const int* ids, int count, BOOL show) {
    for (int i = 0; i < count; ++i) ShowWindow(GetDlgItem(dialog, ids[i]), show ? SW_SHOWNA : SW_HIDE);
}

int QvDlgWhichRadioButton(HWND dialog, int first, int last, int fallback) {
    for (int id = first; id <= last; ++id)
        if (IsDlgButtonChecked(dialog, id)) return id;
    return fallback;
}

BOOL QvDlgUndropComboBox(HWND) {
    HWND control = GetFocus();
    char className[10] = "";
    const auto is = [&](const char* name) {
        GetClassName(control, className, sizeof className);
        return EqualNoCase(className, name);
    };
    if (is("Edit")) control = GetParent(control);
    if (!is("ComboBox") || !SendMessage(control, CB_GETDROPPEDSTATE, 0, 0)) return FALSE;
    SendMessage(control, CB_SHOWDROPDOWN, FALSE, 0);
    return TRUE;
}

BOOL QvIsMouseInControl(HWND dialog, int id, POINT point, BOOL client) {
    const HWND control = GetDlgItem(dialog, id);
    if (!control) return FALSE;
    const RECT place = client ? InClient(dialog, WindowRect(control)) : WindowRect(control);
    return PtInRect(&place, point);
}

BOOL QvOleInit(BOOL init) {
    static bool isInitialized = false;
    if (init) {
        if (!isInitialized) isInitialized = SUCCEEDED(OleInitialize(nullptr));
        return isInitialized;
    }
    if (isInitialized) OleUninitialize();
    isInitialized = false;
    return FALSE;
}

HWND QvCreateToolbarEmpty(HQVLANG lang, HWND parent, DWORD style, int id) {
    const HWND toolbar = CreateWindowEx(0, TOOLBARCLASSNAME, nullptr, style, 0, 0, 0, 0, parent, ChildId(id),
                                        QvLang_InstFromLang(lang), nullptr);
    if (toolbar) SendMessage(toolbar, TB_BUTTONSTRUCTSIZE, sizeof(TBBUTTON), 0);
    return toolbar;
}

void QvGetToolbarSize(HWND toolbar, SIZE* size) {
    *size = {};
    const auto count = static_cast<int>(SendMessage(toolbar, TB_BUTTONCOUNT, 0, 0));
    for (int i = 0; i < count; ++i) {
        TBBUTTON button{};
        RECT place{};
        if (!SendMessage(toolbar, TB_GETBUTTON, static_cast<WPARAM>(i), &button) ||
            !SendMessage(toolbar, TB_GETRECT, static_cast<WPARAM>(button.idCommand), &place))
            continue;
        size->cx += place.right - place.left;
        size->cy = std::max(size->cy, place.bottom - place.top);
    }
}

void QvForceRectOntoDesktop(RECT* rectangle, int dx, int dy) {
    RECT area = WorkAreaFor(*rectangle);
    InflateRect(&area, -dx, -dy);
    // What is larger than the area keeps its left and top edge at the margin.
    const LONG x = rectangle->left < area.left ? area.left - rectangle->left
                   : rectangle->right > area.right
                       ? std::max(area.right - rectangle->right, area.left - rectangle->left)
                       : 0;
    const LONG y = rectangle->top < area.top ? area.top - rectangle->top
                   : rectangle->bottom > area.bottom
                       ? std::max(area.bottom - rectangle->bottom, area.top - rectangle->top)
                       : 0;
    OffsetRect(rectangle, x, y);
}

void QvForcePopupRectOntoDesktop(RECT* popup, const RECT* anchor, int dx, int dy) {
    RECT area = WorkAreaFor(*anchor);
    const bool isRight = (anchor->left + anchor->right) / 2 > (area.left + area.right) / 2;
    const bool isBelow = (anchor->top + anchor->bottom) / 2 > (area.top + area.bottom) / 2;
    InflateRect(&area, -dx, -dy);
    const LONG width = popup->right - popup->left, height = popup->bottom - popup->top;
    const LONG left = isRight ? anchor->left - width : anchor->right;
    const LONG top = isBelow ? anchor->top - height : anchor->bottom;
    *popup = {left, top, left + width, top + height};
    const bool isInside =
        left >= area.left && top >= area.top && popup->right <= area.right && popup->bottom <= area.bottom;
    if (!isInside) QvForceRectOntoDesktop(popup, dx, dy);
}

BOOL QvIsWindowCaptionVisible(const RECT* window) {
    struct Search {
        LONG least;
        BOOL isVisible;
    };
    const int height = GetSystemMetrics(SM_CYSMCAPTION);
    Search search{height > 5 ? height / 2 : 3, FALSE};
    const RECT caption{window->left, window->top, window->right, window->top + height};
    const auto look = [](HMONITOR, HDC, RECT* part, LPARAM data) -> BOOL {
        Search& search = *reinterpret_cast<Search*>(data);
        search.isVisible |= part->right - part->left >= search.least && part->bottom - part->top >= search.least;
        return !search.isVisible;
    };
    QvMonitor_EnumDisplayMonitors(nullptr, &caption, look, reinterpret_cast<LPARAM>(&search));
    return search.isVisible;
}

void QvFixWindowPlacement(WINDOWPLACEMENT* placement) {
    if (placement->showCmd == SW_SHOWMINIMIZED)
        placement->showCmd = placement->flags & WPF_RESTORETOMAXIMIZED ? SW_SHOWMAXIMIZED : SW_SHOWNORMAL;
    if (!QvIsWindowCaptionVisible(&placement->rcNormalPosition))
        QvForceRectOntoDesktop(&placement->rcNormalPosition, 0, 0);
}

int QvLoadWindowPlacement(HQVMETRIC store, int id, int mode, WINDOWPLACEMENT* placement) {
    const bool isStored = QvGetMetricBinary(store, id, placement, sizeof *placement) == sizeof *placement;
    if (mode != QVPLACEMENT_LOADORDEFAULT) return isStored ? 0 : 1;
    if (isStored && placement->ptMaxPosition.x < 0 && placement->ptMaxPosition.y < 0) return 0;
    *placement = DefaultPlacement();
    return 1;
}

HRESULT QvWindowPlacement(HWND window, HQVMETRIC store, int id, int mode) {
    WINDOWPLACEMENT placement{};
    placement.length = sizeof placement;
    if (mode == QVPLACEMENT_SAVE) {
        GetWindowPlacement(window, &placement);
        return QvSetMetricBinary(store, id, &placement, sizeof placement);
    }
    if (mode != QVPLACEMENT_LOAD && mode != QVPLACEMENT_LOADORDEFAULT) return E_FAIL;
    const int loaded = QvLoadWindowPlacement(store, id, mode, &placement);
    if (loaded != 0 && mode == QVPLACEMENT_LOAD) return S_FALSE;
    QvFixWindowPlacement(&placement);
    return SetWindowPlacement(window, &placement) ? loaded : E_FAIL;
}

BOOL QvWndCenter(HWND window, HWND reference, const POINT* point, UINT flags) {
    const HWND parent = GetParent(window);
    if (flags & QVCENTER_PARENT) reference = parent && !IsIconic(parent) ? parent : nullptr;
    const RECT area = CentringArea(reference, flags);
    const RECT old = WindowRect(window);
    const SIZE size{old.right - old.left, old.bottom - old.top};
    const POINT corner = CentredCorner(area, size, flags & 0xF, point);
    RECT place{corner.x, corner.y, corner.x + size.cx, corner.y + size.cy};
    QvForceRectOntoDesktop(&place, 0, 0);
    const bool isChild = static_cast<DWORD>(GetWindowLong(window, GWL_STYLE)) & WS_CHILD;
    if (isChild && reference == parent) place = InClient(parent, place);
    return SetWindowPos(window, nullptr, place.left, place.top, 0, 0, OnlyMove);
}
